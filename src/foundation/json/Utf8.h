// Code points and their UTF-8 bytes.
#pragma once

#include <string>
#include <string_view>

namespace zell {

// Appends the 1 to 4 bytes of a code point up to 10FFFF. A lone surrogate gets its 3-byte form.
void AppendUtf8(std::string& target, char32_t code_point);

// Both convert up to the first invalid input and return what came before it. A surrogate pair becomes one code point.
std::string Utf32ToUtf8(std::u32string_view text);
std::u32string Utf8ToUtf32(std::string_view text);

// A copy in which U+FFFD stands for every byte that belongs to no valid sequence.
std::string ReplaceInvalidUtf8(std::string_view text);

constexpr bool IsHighSurrogate(char32_t code) {
  return code >= 0xD800 && code <= 0xDBFF;
}
constexpr bool IsLowSurrogate(char32_t code) {
  return code >= 0xDC00 && code <= 0xDFFF;
}
constexpr char32_t CombineSurrogates(char32_t high, char32_t low) {
  return 0x10000 + ((high - 0xD800) << 10) + (low - 0xDC00);
}

}  // namespace zell
