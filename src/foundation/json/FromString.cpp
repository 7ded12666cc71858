#include "foundation/json/FromString.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>
#include <type_traits>

namespace zell {
namespace {

void skip_white_space(std::string_view& text) {
  while (!text.empty() && (text.front() == ' ' || (text.front() >= '\t' && text.front() <= '\r')))
    text.remove_prefix(1);
}

// Takes white space and the sign off the text; true when the sign is a minus.
bool take_sign(std::string_view& text) {
  skip_white_space(text);
  if (text.empty() || (text.front() != '-' && text.front() != '+')) return false;
  const bool negative = text.front() == '-';
  text.remove_prefix(1);
  return negative;
}

template <typename Integer>
Integer integer_from(std::string_view text) {
  using Magnitude = std::make_unsigned_t<Integer>;
  constexpr auto largest = static_cast<Magnitude>(std::numeric_limits<Integer>::max());
  const bool negative = take_sign(text);
  Magnitude magnitude = 0;
  const auto result = std::from_chars(text.data(), text.data() + text.size(), magnitude);
  const bool out_of_range = result.ec == std::errc::result_out_of_range;
  if constexpr (std::is_unsigned_v<Integer>) {
    if (out_of_range) return largest;
    return negative ? Magnitude{0} - magnitude : magnitude;
  } else {
    if (negative) {
      if (out_of_range || magnitude > largest) return std::numeric_limits<Integer>::min();
      return -static_cast<Integer>(magnitude);
    }
    return out_of_range || magnitude > largest ? std::numeric_limits<Integer>::max() : static_cast<Integer>(magnitude);
  }
}

std::string_view take_digits(std::string_view& text) {
  const std::string_view digits = text.substr(0, text.find_first_not_of("0123456789"));
  text.remove_prefix(digits.size());
  return digits;
}

// Whether a number that no floating type can hold is too large for it and not too small.
bool is_large(std::string_view text) {
  const std::string_view integer = take_digits(text);
  // The place of the first digit that counts, positive left of the point.
  long magnitude = static_cast<long>(integer.size() - std::min(integer.find_first_not_of('0'), integer.size()));
  if (!text.empty() && text.front() == '.') {
    text.remove_prefix(1);
    const std::string_view fraction = take_digits(text);
    if (magnitude == 0) magnitude = -static_cast<long>(std::min(fraction.find_first_not_of('0'), fraction.size()));
  }
  if (text.empty() || (text.front() != 'e' && text.front() != 'E')) return magnitude > 0;
  text.remove_prefix(1);
  const long exponent = std::clamp(from_string<long>(text), -(1L << 40), 1L << 40);  // no text is as long as that
  return magnitude + exponent > 0;
}

template <typename Floating>
Floating magnitude_from(std::string_view text) {
  // Words such as "inf" and "nan" are no numbers here.
  if (text.empty() || (text.front() != '.' && (text.front() < '0' || text.front() > '9'))) return 0;
  Floating value = 0;
  const auto result = std::from_chars(text.data(), text.data() + text.size(), value);
  if (result.ec == std::errc::invalid_argument) return 0;
  if (result.ec == std::errc() && std::isfinite(value)) return value;
  return is_large(text) ? std::numeric_limits<Floating>::max() : Floating{0};
}

template <typename Floating>
Floating floating_from(std::string_view text) {
  const bool negative = take_sign(text);
  const Floating magnitude = magnitude_from<Floating>(text);
  return negative ? -magnitude : magnitude;
}

}  // namespace

template <>
int from_string<int>(std::string_view text) {
  return integer_from<int>(text);
}
template <>
unsigned int from_string<unsigned int>(std::string_view text) {
  return integer_from<unsigned int>(text);
}
template <>
long from_string<long>(std::string_view text) {
  return integer_from<long>(text);
}
template <>
unsigned long from_string<unsigned long>(std::string_view text) {
  return integer_from<unsigned long>(text);
}
template <>
float from_string<float>(std::string_view text) {
  return floating_from<float>(text);
}
template <>
double from_string<double>(std::string_view text) {
  return floating_from<double>(text);
}

std::optional<int32_t> find_leading_number(std::string_view text) {
  skip_white_space(text);
  if (text.size() > 1 && text[0] == '+' && text[1] != '-') text.remove_prefix(1);
  int32_t number = 0;
  if (std::from_chars(text.data(), text.data() + text.size(), number).ec != std::errc()) return std::nullopt;
  return number;
}

}  // namespace zell
