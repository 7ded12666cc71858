// Turns the server's times into those of this process's clock.
#pragma once

#include <array>
#include <cstdint>

#include "foundation/threads/Mutex.h"

namespace zell {

// Knows the mean difference of the two clocks over the latest 100 heartbeats. Before the first one, times pass
// unchanged. All times are in microseconds.
class TimestampCorrection {
 public:
  // `local` and `server` are the same moment on the two clocks.
  void Update(int64_t local, int64_t server) ZELL_EXCLUDES(mutex_);
  int64_t Apply(int64_t server) const ZELL_EXCLUDES(mutex_);

 private:
  mutable Mutex mutex_;
  std::array<int64_t, 100> differences_ ZELL_GUARDED_BY(mutex_){};
  uint32_t count_ ZELL_GUARDED_BY(mutex_) = 0;  // of all samples ever added
  int64_t sum_ ZELL_GUARDED_BY(mutex_) = 0;     // of the differences
  int64_t offset_ ZELL_GUARDED_BY(mutex_) = 0;  // local minus server
};

}  // namespace zell
