/*
 * Feeds a profiler with made-up start and end times and checks the statistics it lists for each
 * stage. Scopes nest: a stage begun while another is open is listed below it, indented by three
 * spaces. The timed tests use a profiler of their own, while ProfiledScope works on the shared
 * instance.
 */
#include "foundation/metrics/ScopeProfiler.h"

#include <gtest/gtest.h>

static void run(ScopeProfiler& profiler, const char* name, int64_t duration, size_t ring_size = 60) {
  profiler.BeginScopeAt(name, ring_size, 1000);
  profiler.EndScopeAt(1000 + duration);
}

static void expect_row(const ScopeProfiler::Row& row, const char* name, double average, double minimum, double maximum,
                       double deviation) {
  EXPECT_EQ(row.name, name);
  EXPECT_EQ(row.average, average) << name;
  EXPECT_EQ(row.minimum, minimum) << name;
  EXPECT_EQ(row.maximum, maximum) << name;
  EXPECT_EQ(row.deviation, deviation) << name;
}

TEST(ScopeProfiler, ListsStagesBelowTheStageThatOpenedThem) {
  ScopeProfiler profiler;
  run(profiler, "output", 1'500'000);
  profiler.BeginScopeAt("evaluate", 60, 0);
  run(profiler, "write", 1'000'000);
  // Times are nanoseconds and rows are milliseconds, cut to whole microseconds: 2'000'999 counts
  // as 2.
  run(profiler, "output", 2'000'999);
  run(profiler, "write", 3'000'000);

  const auto rows = profiler.Rows();
  ASSERT_EQ(rows.size(), 4u);
  expect_row(rows[0], "output", 1.5, 1.5, 1.5, 0);
  expect_row(rows[1], "evaluate", 0, 0, 0, 0);  // still open
  // The samples 1 and 3 have the mean 2, and each lies 1 away from it.
  expect_row(rows[2], "   write", 2, 1, 3, 1);
  expect_row(rows[3], "   output", 2, 2, 2, 0);
}

TEST(ScopeProfiler, KeepsTheNewestSamples) {
  ScopeProfiler profiler;
  for (int i = 1; i <= 5; ++i) run(profiler, "frame", i * 1'000'000, 2);
  // With room for two samples, only 4 and 5 of the five remain.
  expect_row(profiler.Rows().at(0), "frame", 4.5, 4, 5, 0.5);
}

TEST(ScopeProfiler, ScopesCloseWhenAnExceptionPasses) {
  try {
    const ProfiledScope outer("outer");
    const ProfiledScope inner("inner");
    throw 1;
  } catch (int) {
  }
  { const ProfiledScope next("next"); }
  const auto rows = ScopeProfiler::instance().Rows();
  ASSERT_EQ(rows.size(), 3u);
  EXPECT_EQ(rows[1].name, "   inner");
  // Without indentation, this name proves that both earlier scopes were closed by the exception.
  EXPECT_EQ(rows[2].name, "next");
}
