#include "foundation/json/Utf8.h"

#include <algorithm>

namespace zell {
namespace {

constexpr char32_t last_code_point = 0x10FFFF;

// The length of the valid sequence that begins at `at`; 0 when there is none.
size_t sequence_length(std::string_view text, size_t at) {
  const auto byte = [&](size_t i) { return static_cast<uint8_t>(at + i < text.size() ? text[at + i] : 0); };
  const uint8_t lead = byte(0);
  if (lead < 0x80) return 1;
  const size_t length = lead >= 0xC2 && lead < 0xE0   ? 2
                        : lead >= 0xE0 && lead < 0xF0 ? 3
                        : lead >= 0xF0 && lead < 0xF5 ? 4
                                                      : 0;
  if (length == 0) return 0;
  // The second byte's range keeps out overlong forms, surrogates and what lies beyond U+10FFFF.
  const uint8_t lowest = lead == 0xE0 ? 0xA0 : lead == 0xF0 ? 0x90 : 0x80;
  const uint8_t highest = lead == 0xED ? 0x9F : lead == 0xF4 ? 0x8F : 0xBF;
  if (byte(1) < lowest || byte(1) > highest) return 0;
  for (size_t i = 2; i < length; ++i) {
    if ((byte(i) & 0xC0) != 0x80) return 0;
  }
  return length;
}

}  // namespace

void AppendUtf8(std::string& target, char32_t code_point) {
  const auto continuation = [&](int shift) { return static_cast<char>(0x80 | ((code_point >> shift) & 0x3F)); };
  if (code_point < 0x80) {
    target += static_cast<char>(code_point);
  } else if (code_point < 0x800) {
    target += static_cast<char>(0xC0 | (code_point >> 6));
    target += continuation(0);
  } else if (code_point < 0x10000) {
    target += static_cast<char>(0xE0 | (code_point >> 12));
    target += continuation(6);
    target += continuation(0);
  } else {
    target += static_cast<char>(0xF0 | (code_point >> 18));
    target += continuation(12);
    target += continuation(6);
    target += continuation(0);
  }
}

std::string Utf32ToUtf8(std::u32string_view text) {
  std::string result;
  for (size_t i = 0; i < text.size(); ++i) {
    char32_t code_point = text[i];
    if (IsHighSurrogate(code_point)) {
      if (i + 1 == text.size() || !IsLowSurrogate(text[i + 1])) break;
      code_point = CombineSurrogates(code_point, text[++i]);
    }
    if (code_point > last_code_point) break;
    AppendUtf8(result, code_point);
  }
  return result;
}

std::u32string Utf8ToUtf32(std::string_view text) {
  std::u32string result;
  while (const size_t length = text.empty() ? 0 : sequence_length(text, 0)) {
    char32_t code_point = static_cast<uint8_t>(text[0]) & (length == 1 ? 0x7F : 0x7F >> length);
    for (size_t i = 1; i < length; ++i) code_point = (code_point << 6) | (text[i] & 0x3F);
    result += code_point;
    text.remove_prefix(length);
  }
  return result;
}

std::string ReplaceInvalidUtf8(std::string_view text) {
  std::string valid;
  valid.reserve(text.size());
  size_t copied = 0;
  for (size_t at = 0; at < text.size();) {
    const size_t length = sequence_length(text, at);
    if (length == 0) {
      valid.append(text, copied, at - copied);
      AppendUtf8(valid, 0xFFFD);
      copied = at + 1;
    }
    at += std::max<size_t>(length, 1);
  }
  return valid.append(text, copied);
}

}  // namespace zell
