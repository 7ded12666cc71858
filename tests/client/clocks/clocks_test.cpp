/*
 * Checks the two ways of moving a time from one clock to another. TimestampCorrection adds the
 * mean difference of recent samples, and ZellClockRebaser maps nanoseconds to microseconds from
 * recent pairs of readings. In both, updates come first and the conversion then uses only the
 * latest ones.
 */
#include <gtest/gtest.h>

#include <limits>

#include "client/clocks/ClockRebaser.h"
#include "client/clocks/TimestampCorrection.h"

namespace {

TEST(TimestampCorrection, AddsTheMeanDifferenceOfTheLastHundredSamples) {
  zell::TimestampCorrection clock;
  EXPECT_EQ(clock.Apply(5000), 5000);
  clock.Update(1, 0);
  clock.Update(2, 0);
  EXPECT_EQ(clock.Apply(0), 1);

  // A hundred differences of 1100 - 5050 = -3950 push out the first two, so 5000 becomes 1050.
  for (int i = 0; i < 100; ++i) clock.Update(1100, 5050);
  EXPECT_EQ(clock.Apply(5000), 1050);
}

TEST(TimestampCorrection, TruncatesNegativeOffsetsTowardZero) {
  zell::TimestampCorrection clock;
  clock.Update(-1, 0);
  // The mean of -1 and -2 is -1.5, which is cut to -1, not rounded down to -2.
  clock.Update(-2, 0);
  EXPECT_EQ(clock.Apply(0), -1);
}

TEST(TimestampCorrection, SurvivesAnyTimeThatAServerSends) {
  constexpr int64_t last = std::numeric_limits<int64_t>::max();
  zell::TimestampCorrection clock;
  // This difference doesn't fit in 64 bits.
  for (int i = 0; i < 3; ++i) clock.Update(-last, last);
  for (int i = 0; i < 100; ++i) clock.Update(7, 0);
  EXPECT_EQ(clock.Apply(0), 7);
}

TEST(ClockRebaser, TakesNanosecondsForMicrosecondsAtFirst) {
  ZellClockRebaser rebaser;
  EXPECT_EQ(rebaser.Rebase(1999), 1);
  EXPECT_EQ(rebaser.Rebase(-1999), -1);
  // 1,000,000 ns are 1000 us and stand for 50, so 3000 us give 2050.
  rebaser.Update(1'000'000, 50);
  EXPECT_EQ(rebaser.Rebase(3'000'000), 2050);
  rebaser.Update(1'000'000, 50);
  EXPECT_EQ(rebaser.Rebase(3'000'000), 2050);
}

TEST(ClockRebaser, ForgetsAllButTheLast32Pairs) {
  ZellClockRebaser rebaser;
  rebaser.Update(0, 1'000'000);
  // The 32 pairs lie on a line of slope 2 and push out the first.
  for (int i = 1; i <= 32; ++i) rebaser.Update(i * 10, i * 20);
  EXPECT_EQ(rebaser.Rebase(1000), 2000);
}

// A nanosecond and a microsecond clock of one machine, read a thousand times a second.
TEST(ClockRebaser, StaysExactForWeeks) {
  constexpr int64_t boot = 1'700'000'000'000'000, week = 7LL * 24 * 3600 * 1'000'000;
  ZellClockRebaser rebaser;
  for (const int64_t start : {int64_t{0}, week, 52 * week}) {
    for (int64_t time = start; time < start + 100'000; time += 1000) rebaser.Update(time * 1000, boot + time);
    const int64_t soon = start + 120'000;
    EXPECT_NEAR(static_cast<double>(rebaser.Rebase(soon * 1000) - boot - soon), 0, 1);
  }
}

}  // namespace
