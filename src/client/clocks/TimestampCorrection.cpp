/*
 * Keeps the last differences in a ring with their running sum, so a heartbeat updates the mean
 * without adding up the window again.
 */
#include "client/clocks/TimestampCorrection.h"

#include <algorithm>

#include "client/clocks/ClockArithmetic.h"
#include "foundation/log/Logger.h"

namespace zell {

void TimestampCorrection::Update(int64_t local, int64_t server) {
  ZELL_LOG(zellc, debug, "Timestamp Correction: Update - Server time {} = Local time {}", server, local);
  const int64_t difference = TimeBetween(server, local);
  const MutexLock lock(mutex_);
  int64_t& oldest = differences_[count_ % differences_.size()];
  // Takes the replaced difference out of the sum and puts the new one in. Slots not yet filled are
  // 0, so this holds from the start: after 10 and 20 the sum is 30, and two samples give an offset
  // of 15.
  sum_ = TimeAfter(sum_, TimeBetween(oldest, difference));
  oldest = difference;
  ++count_;
  const int64_t samples = std::min<int64_t>(count_, differences_.size());
  offset_ = sum_ / samples;
  ZELL_LOG(zellc, debug, "Timestamp Correction: Server Smoothed Offset {}μs using {} samples, new diff {}μs", offset_,
           samples, difference);
}

int64_t TimestampCorrection::Apply(int64_t server) const {
  const MutexLock lock(mutex_);
  if (offset_ == 0) return server;
  const int64_t local = TimeAfter(server, offset_);
  ZELL_LOG(zellc, trace, "Timestamp Correction: Server time {} => local time {}", server, local);
  return local;
}

}  // namespace zell
