#pragma once

#include <algorithm>
#include <cstdint>
#include <limits>

namespace zell {

// Requests name times without a sign, cameras take them with one.
inline int64_t Nanoseconds(uint64_t requested) {
  return static_cast<int64_t>(std::min<uint64_t>(requested, std::numeric_limits<int64_t>::max()));
}

}  // namespace zell
