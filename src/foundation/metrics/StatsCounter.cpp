/*
 * Counts events by name for the whole process: the mutex guards just the lookup, and callers then
 * change the atomic they were handed without it.
 */
#include "foundation/metrics/StatsCounter.h"

#include <map>

#include "foundation/log/Logger.h"

StatsCounter& StatsCounter::instance() {
  static auto& instance = *new StatsCounter;  // threads may still count while the process exits
  return instance;
}

StatsCounter::StatsCounter() {
  counters_.reserve(1024);
}

StatsCounter::Counter& StatsCounter::counter(std::string_view name) {
  const zell::MutexLock lock(mutex_);
  const auto found = counters_.find(name);
  return found != counters_.end() ? found->second : counters_.try_emplace(std::string(name)).first->second;
}

void StatsCounter::logStats() {
  std::map<std::string, uint64_t> values;
  {
    const zell::MutexLock lock(mutex_);
    // Copying under the lock and logging after it keeps slow log output from holding up threads
    // that look up counters.
    values.insert(counters_.begin(), counters_.end());
  }
  ZELL_LOG(stats, info, "Counter Report:");
  for (const auto& [name, value] : values) ZELL_LOG(stats, info, " - {} : {}", name, value);
}
