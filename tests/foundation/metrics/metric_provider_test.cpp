/*
 * Checks how providers collect named metrics and how a report finds a provider by name and logs
 * one line for each of its metrics. Providers are known to the static functions from construction
 * to destruction, so the tests control the outcome through object lifetime. The last test lets one
 * thread report while another creates and destroys providers, so that shared list must stand
 * concurrent use.
 */
#include "foundation/metrics/MetricProvider.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <optional>
#include <thread>

#include "tests/CapturedLog.h"

using testing::ElementsAre;

TEST(MetricProvider, ReportsItsMetricsByName) {
  MetricProvider provider("core_layer", "Core Layer");
  provider.CreateMetric<float>("ab", "fps").Enable();
  provider.CreateMetric<long>("a::b");
  provider.CreateMetric<long>("Z").Enable();
  // A second metric of the same name is refused, and the first stays in place.
  EXPECT_THROW(provider.CreateMetric<long>("Z"), std::invalid_argument);
  EXPECT_EQ(provider.GetMetric("Z")->ToString(), "0");
  EXPECT_EQ(provider.GetMetric("none"), nullptr);

  CapturedLog log;
  EXPECT_TRUE(MetricProvider::Report("core_layer"));
  // Names are sorted by their bytes: Z comes before the small letters, and a::b before ab because
  // a colon is less than b.
  EXPECT_THAT(log.messages(), ElementsAre("Core Layer Report:", " - Z : 0", " - a::b : Disabled", " - ab : 0 fps"));
}

TEST(MetricProvider, TheOldestOfANameIsReportedUntilItGoes) {
  std::optional<MetricProvider> first(std::in_place, "evaluator", "first");
  std::optional<MetricProvider> second(std::in_place, "evaluator", "second");
  EXPECT_THAT(MetricProvider::Names(), ElementsAre("evaluator"));
  CapturedLog log;
  MetricProvider::Report("evaluator");
  first.reset();
  MetricProvider::Report("evaluator");
  EXPECT_THAT(log.messages(), ElementsAre("first Report:", "second Report:"));
  second.reset();
  EXPECT_FALSE(MetricProvider::Report("evaluator"));
}

// Evaluators come and go, and add metrics while they run, under the eyes of the statistics thread.
TEST(MetricProvider, CanBeReportedWhileProvidersComeAndGo) {
  CapturedLog log;
  std::atomic<bool> done = false;
  // A provider can vanish between Names() and Report(), in which case Report() finds nothing and
  // returns false.
  std::jthread reporter([&] {
    while (!done)
      for (const auto& name : MetricProvider::Names()) MetricProvider::Report(name);
  });
  for (int i = 0; i < 300; ++i) {
    MetricProvider provider("evaluator");
    for (int stage = 0; stage < 5; ++stage) provider.CreateMetric<long>(std::to_string(stage)).Enable();
  }
  // Must come before the end of the test, where the jthread joins; the reporter would otherwise
  // loop forever.
  done = true;
}
