// How many events of one kind come in a second, measured over the latest of them.
#pragma once

#include <array>
#include <cmath>
#include <cstddef>
#include <cstdint>

namespace zell {

template <size_t capacity>
class RateWindow {
 public:
  // Steady nanoseconds. The same time again is the same observation, told to other clients.
  void add(int64_t timestamp) {
    if (count_ == 0 ? timestamp == 0 : timestamp == newest()) return;
    timestamps_[(start_ + count_) % capacity] = timestamp;
    if (count_ < capacity) {
      ++count_;
    } else {
      start_ = (start_ + 1) % capacity;
    }
  }

  // 0 while there is nothing to measure.
  uint64_t per_second() const {
    if (count_ < 2) return 0;
    const double seconds = static_cast<double>(newest() - timestamps_[start_]) / 1e9;
    const auto rate = static_cast<float>(static_cast<double>(count_ - 1) / seconds);
    return std::isfinite(rate) && rate > 0 ? static_cast<uint64_t>(rate) : 0;
  }

 private:
  int64_t newest() const { return timestamps_[(start_ + count_ - 1) % capacity]; }

  std::array<int64_t, capacity> timestamps_{};
  size_t start_ = 0;  // of the oldest
  size_t count_ = 0;
};

}  // namespace zell
