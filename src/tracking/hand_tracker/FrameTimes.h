#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace zell {

// The times of the last ten frames, from which their rate is told.
class FrameTimes {
 public:
  // Microseconds. A time that is already the newest doesn't count again.
  void record(int64_t time) {
    if (count_ > 0 && newest() == time) return;
    times_[(start_ + count_) % times_.size()] = time;
    if (count_ < times_.size())
      ++count_;
    else
      start_ = (start_ + 1) % times_.size();
  }

  // Frames per second; 0 while there is nothing to compare.
  float rate() const {
    if (count_ < 2 || newest() <= times_[start_]) return 0;
    return static_cast<float>(static_cast<double>(count_ - 1) * 1e6 / static_cast<double>(newest() - times_[start_]));
  }

 private:
  int64_t newest() const { return times_[(start_ + count_ - 1) % times_.size()]; }

  std::array<int64_t, 10> times_{};
  size_t start_ = 0, count_ = 0;
};

}  // namespace zell
