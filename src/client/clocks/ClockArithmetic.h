// Sums and differences of times that a peer or an application chose: they wrap around where they would overflow.
#pragma once

#include <cstdint>

namespace zell {

constexpr int64_t TimeBetween(int64_t from, int64_t to) {
  return static_cast<int64_t>(static_cast<uint64_t>(to) - static_cast<uint64_t>(from));
}

constexpr int64_t TimeAfter(int64_t time, int64_t duration) {
  return static_cast<int64_t>(static_cast<uint64_t>(time) + static_cast<uint64_t>(duration));
}

}  // namespace zell
