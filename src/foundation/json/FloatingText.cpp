#include "foundation/json/FloatingText.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>
#include <type_traits>

namespace zell {
namespace {

// The text of one number. A stream that asks for more digits gets the shortest exact text instead.
using Buffer = std::array<char, 64>;

// From here on fixed notation gives way to the shortest exact text, too. It would take hundreds of digits, and a peer
// could ask for a reply many times as long as its request.
constexpr double too_long_in_fixed_notation = 1e40;

template <typename Floating>
std::string_view shortest_text(Buffer& buffer, Floating value) {
  char* end = std::to_chars(buffer.data(), buffer.data() + buffer.size(), value).ptr;
  if (std::string_view(buffer.data(), end - buffer.data()).find_first_of(".e") == std::string_view::npos) {
    *end++ = '.';
    *end++ = '0';
  }
  return {buffer.data(), static_cast<size_t>(end - buffer.data())};
}

// The number of digits behind the point that show `precision` significant digits in general notation; -1 when such a
// number takes an exponent.
int general_decimals(double value, int precision) {
  Buffer buffer;
  const auto result =
      std::to_chars(buffer.data(), buffer.data() + buffer.size(), value, std::chars_format::scientific, precision - 1);
  if (result.ec != std::errc()) return -1;
  const char* exponent_text = result.ptr;
  while (exponent_text[-1] != 'e') --exponent_text;
  int exponent = 0;
  std::from_chars(exponent_text + (*exponent_text == '+'), result.ptr, exponent);
  return exponent >= -4 && exponent < precision ? precision - 1 - exponent : -1;
}

// The value with its decimal point always shown; empty when the text does not fit.
std::string_view styled_text(Buffer& buffer, double value, FloatingStyle style) {
  if (style.notation == std::chars_format::general) {
    const int precision = std::max(style.precision, 1);
    const int decimals = general_decimals(value, precision);
    style = decimals < 0 ? FloatingStyle{std::chars_format::scientific, precision - 1}
                         : FloatingStyle{std::chars_format::fixed, decimals};
  }
  if (style.notation == std::chars_format::fixed && std::abs(value) >= too_long_in_fixed_notation) return {};
  const auto result =
      std::to_chars(buffer.data(), buffer.data() + buffer.size() - 2, value, style.notation, style.precision);
  if (result.ec != std::errc()) return {};
  char* end = result.ptr;
  if (style.precision == 0) {  // to_chars leaves the point out, and JSON wants a digit behind it
    char* point = std::find(buffer.data(), end, 'e');
    std::copy_backward(point, end, end + 2);
    *point = '.';
    point[1] = '0';
    end += 2;
  }
  return {buffer.data(), static_cast<size_t>(end - buffer.data())};
}

// The usual case in one conversion: the shortest exact text, padded to six decimals when it has fewer. Empty for values
// that need the long way.
std::string_view padded_text(Buffer& buffer, double value) {
  constexpr double exact_limit = 1e9;  // below it doubles lie closer together than six decimals
  if (std::abs(value) >= exact_limit) return {};
  char* end = std::to_chars(buffer.data(), buffer.data() + buffer.size(), value).ptr;
  if (std::find(buffer.data(), end, 'e') != end) return {};
  char* point = std::find(buffer.data(), end, '.');
  if (point == end) *end++ = '.';
  while (end - point < 7) *end++ = '0';
  return {buffer.data(), static_cast<size_t>(end - buffer.data())};
}

}  // namespace

template <typename Floating>
void AppendFloating(std::string& target, Floating value, FloatingStyle style) {
  Buffer buffer;
  if constexpr (std::is_same_v<Floating, double>) {
    if (style.notation == std::chars_format::fixed && style.precision == 6) {
      const std::string_view text = padded_text(buffer, value);
      if (!text.empty()) {
        target += text;
        return;
      }
    }
  }
  const std::string_view text = styled_text(buffer, value, style);
  Floating read_back = 0;
  std::from_chars(text.data(), text.data() + text.size(), read_back);
  target += !text.empty() && read_back == value ? text : shortest_text(buffer, value);
}

template void AppendFloating(std::string&, float, FloatingStyle);
template void AppendFloating(std::string&, double, FloatingStyle);

}  // namespace zell
