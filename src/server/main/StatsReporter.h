// Tells the log about the server's counters and metrics from time to time.
#pragma once

#include <chrono>
#include <iosfwd>
#include <stop_token>
#include <thread>

#include "foundation/threads/Mutex.h"

namespace zell {

// Writes the counters every period, the first time after one period, and the metrics too while LIBVESK_LOG_METRICS is
// set. Its destruction waits for a report that is being written.
class StatsReporter {
 public:
  explicit StatsReporter(std::chrono::milliseconds period);

 private:
  void run(const std::stop_token& stop, std::chrono::milliseconds period);

  Mutex mutex_;
  Condition wake_;
  std::jthread thread_;
};

// The period from the minutes under "log_stats_timeout" in config.json, or from LIBVESK_LOG_STATS_TIMEOUT, which wins.
// Without a usable number it is a minute; less than a second counts as none.
std::chrono::seconds ReadStatsPeriod(std::istream& service_config);

}  // namespace zell
