// Numbers at the start of a text, for settings and requests that people write by hand.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace zell {

// Skips leading white space and takes the longest number that follows, with an optional sign. What stands behind it is
// ignored, no number gives 0, and a number out of range gives the nearest limit. An unsigned type takes "-1" as its
// largest value. For int, unsigned int, long, unsigned long, float and double, in any locale.
template <typename Number>
Number from_string(std::string_view text);

template <>
int from_string<int>(std::string_view text);
template <>
unsigned int from_string<unsigned int>(std::string_view text);
template <>
long from_string<long>(std::string_view text);
template <>
unsigned long from_string<unsigned long>(std::string_view text);
template <>
float from_string<float>(std::string_view text);
template <>
double from_string<double>(std::string_view text);

// The stricter form for whole numbers: nothing when there is no number or it does not fit.
std::optional<int32_t> find_leading_number(std::string_view text);

}  // namespace zell
