// The process-wide counters: how often things happened, and the latest rates and ids.
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "foundation/threads/Mutex.h"

// Naming a counter makes it. A reference to one stays valid until the process ends, so hot paths keep it and pay
// neither the lock nor the lookup again. Any thread may use everything here.
class StatsCounter {
 public:
  using Counter = std::atomic<uint64_t>;

  static StatsCounter& instance();

  StatsCounter();
  StatsCounter(const StatsCounter&) = delete;
  StatsCounter& operator=(const StatsCounter&) = delete;

  Counter& counter(std::string_view name);
  uint64_t value(std::string_view name) { return counter(name); }

  // Writes all counters to the "stats" logger, sorted by name.
  void logStats();

 private:
  struct Hash : std::hash<std::string_view> {
    using is_transparent = void;
  };

  zell::Mutex mutex_;
  std::unordered_map<std::string, Counter, Hash, std::equal_to<>> counters_ ZELL_GUARDED_BY(mutex_);  // never shrinks
};
