// Conversion of floating values to integers without undefined results.
#pragma once

#include <limits>
#include <type_traits>

namespace zell {

// Truncates toward zero; a value beyond the integer's range gives its nearest limit, NaN gives 0.
template <typename Integer, typename Floating>
constexpr Integer SaturatingCast(Floating value) {
  static_assert(std::is_integral_v<Integer> && std::is_floating_point_v<Floating>);
  using Limits = std::numeric_limits<Integer>;
  if (value != value) return 0;
  // The upper limit may round up as a floating value, so reaching it already saturates.
  if (value >= static_cast<Floating>(Limits::max())) return Limits::max();
  if (value <= static_cast<Floating>(Limits::min())) return Limits::min();
  return static_cast<Integer>(value);
}

}  // namespace zell
