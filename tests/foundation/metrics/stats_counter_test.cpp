/*
 * Checks that counters are made on first use, can be raised from several threads, and are logged
 * in sorted order.
 */
#include "foundation/metrics/StatsCounter.h"

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <thread>

#include "tests/CapturedLog.h"

TEST(StatsCounter, ThreadsThatNameTheSameCountersLoseNothing) {
  StatsCounter counters;
  {
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
      threads.emplace_back([&] {
        for (int i = 0; i < 5000; ++i) ++counters.counter(fmt::format("c{}", i % 2000));
      });
  }
  // Each thread reaches c0 at i = 0, 2000 and 4000, which makes 3 times 4; c1999 comes up only
  // twice per thread, which makes 8.
  EXPECT_EQ(counters.counter("c0"), 12u);
  EXPECT_EQ(counters.counter("c1999"), 8u);
}

TEST(StatsCounter, ReportIsSortedByBytes) {
  StatsCounter counters;
  // Naming a counter is enough to create it with zero, so it appears in the report.
  counters.counter("queue::core_in::dropped_events");
  counters.counter("a") = UINT64_MAX;
  ++counters.counter("NetworkLayer::total_events");
  CapturedLog log;
  counters.logStats();
  EXPECT_THAT(log.messages(),
              testing::ElementsAre("Counter Report:", " - NetworkLayer::total_events : 1",
                                   " - a : 18446744073709551615", " - queue::core_in::dropped_events : 0"));
}
