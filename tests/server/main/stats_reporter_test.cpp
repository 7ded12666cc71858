/*
 * Checks how the period is worked out from a JSON stream and an environment variable. Both give
 * minutes, the result is in whole seconds, and a number in the variable wins over the file.
 */
#include "server/main/StatsReporter.h"

#include <gtest/gtest.h>

#include <sstream>

#include "tests/ScopedEnvironment.h"

// 0.5 minutes are 30 seconds, but 0.001 minutes are 0.06 seconds, less than one, and give the
// default of 60. "soon" and "1e99" leave the file's 30 in force, whereas "nan" replaces it and
// ends at the default. Huge values stop at 1'000'000'000.
TEST(StatsPeriod, IsAMinuteUnlessThereIsAUsableNumber) {
  const struct {
    const char* config;
    const char* environment;  // null: not set
    int64_t seconds;
  } cases[] = {
      {"", nullptr, 60},
      {R"({"log_stats_timeout":0.5})", nullptr, 30},
      {R"({"log_stats_timeout":"2"})", nullptr, 120},
      {R"({"log_stats_timeout":0})", nullptr, 60},
      {R"({"log_stats_timeout":0.001})", nullptr, 60},
      {R"({"log_stats_timeout":-3})", nullptr, 60},
      {R"({"log_stats_timeout":null})", nullptr, 60},
      {R"({"log_stats_timeout":1e30})", nullptr, 1'000'000'000},
      {R"({"log_stats_timeout":0.5})", " 2 minutes", 120},
      {R"({"log_stats_timeout":0.5})", "soon", 30},
      {R"({"log_stats_timeout":0.5})", "1e99", 30},
      {R"({"log_stats_timeout":0.5})", "nan", 60},
      {R"({"log_stats_timeout":0.5})", "inf", 1'000'000'000},
  };
  for (const auto& [config, environment, seconds] : cases) {
    ScopedEnvironment scoped;
    if (environment) scoped.set("LIBVESK_LOG_STATS_TIMEOUT", environment);
    std::istringstream file(config);
    EXPECT_EQ(zell::ReadStatsPeriod(file).count(), seconds) << config << " " << (environment ? environment : "");
  }
}
