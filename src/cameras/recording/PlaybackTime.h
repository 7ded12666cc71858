// Time steps of recordings that are played.
#pragma once

#include <cmath>
#include <cstdint>

namespace zell::fake {

// Whole microseconds. Rates and timestamps come from files, so a step that is no number or out of range counts as 0.
inline int64_t ToTimeStep(double microseconds) {
  return std::abs(microseconds) < 0x1p63 ? static_cast<int64_t>(microseconds) : 0;
}

}  // namespace zell::fake
