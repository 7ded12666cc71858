#include "foundation/json/FloatingText.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <string_view>

namespace zell {
namespace {

// The exact text of one number, with as few digits as that takes.
class ShortestText {
 public:
  template <typename Floating, typename... Notation>
  explicit ShortestText(Floating value, Notation... notation) {
    const auto [end, error] = std::to_chars(buffer_.begin(), buffer_.end(), value, notation...);
    if (error != std::errc()) return;  // stays empty: it would take hundreds of digits
    text_ = {buffer_.data(), static_cast<size_t>(end - buffer_.data())};
    exponent_at_ = std::min(text_.find('e'), text_.size());
    point_at_ = std::min(text_.find('.'), exponent_at_);
  }
  ShortestText(const ShortestText&) = delete;

  bool is_empty() const { return text_.empty(); }
  bool is_scientific() const { return exponent_at_ != text_.size(); }
  int exponent() const {
    const char* exponent_text = text_.data() + exponent_at_ + 1;
    int exponent = 0;
    std::from_chars(exponent_text + (*exponent_text == '+'), text_.data() + text_.size(), exponent);
    return exponent;
  }
  int decimals() const { return point_at_ == exponent_at_ ? 0 : static_cast<int>(exponent_at_ - point_at_ - 1); }

  // Filled up with zeros to that many digits behind the point, of which there is always one.
  void append_to(std::string& target, int decimals) const {
    target += text_.substr(0, exponent_at_);
    if (point_at_ == exponent_at_) target += '.';
    target.append(std::max(std::max(decimals, 1) - this->decimals(), 0), '0');
    target += text_.substr(exponent_at_);
  }

  // With a point unless there is an exponent.
  void append_unfilled(std::string& target) const {
    is_scientific() ? static_cast<void>(target += text_) : append_to(target, 1);
  }

 private:
  std::array<char, 64> buffer_;
  std::string_view text_;
  size_t point_at_ = 0, exponent_at_ = 0;
};

// From here on fixed notation gives way to the shortest text. A peer could ask for a reply many times as long as its
// request.
constexpr double too_long_in_fixed_notation = 1e40;

// General notation says by the size of the number which of the other two it means.
template <typename Floating>
FloatingStyle resolved(FloatingStyle style, Floating value) {
  if (style.notation != std::chars_format::general) return style;
  const int precision = std::max(style.precision, 1);
  const int exponent = ShortestText(value, std::chars_format::scientific).exponent();
  if (exponent < -4 || exponent >= precision) return {std::chars_format::scientific, precision - 1};
  return {std::chars_format::fixed, precision - 1 - exponent};
}

}  // namespace

template <typename Floating>
void AppendFloating(std::string& target, Floating value, FloatingStyle style) {
  style = resolved(style, value);
  const bool wants_scientific = style.notation == std::chars_format::scientific;
  const ShortestText shortest(value);
  if (shortest.is_scientific() == wants_scientific) return shortest.append_to(target, style.precision);

  if (wants_scientific || std::abs(value) < too_long_in_fixed_notation) {
    const ShortestText styled(value, style.notation);
    if (!styled.is_empty() && styled.decimals() <= style.precision) return styled.append_to(target, style.precision);
  }
  shortest.append_unfilled(target);
}

template void AppendFloating(std::string&, float, FloatingStyle);
template void AppendFloating(std::string&, double, FloatingStyle);

}  // namespace zell
