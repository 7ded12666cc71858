/*
 * Checks a metric that holds its latest value and, while sampling, a limited window of values for
 * statistics. A metric must be enabled first, then sampling started, and only then do updates
 * enter the window; the helper keeps that order. The results are read as a JSON summary and as
 * text.
 */
#include "foundation/metrics/ValueMetric.h"

#include <gtest/gtest.h>

#include <limits>
#include <type_traits>
#include <vector>

// The identity type keeps the vector out of template deduction, so T comes from the metric alone
// and a braced list can be passed.
template <typename T>
static void sample(kr::ValueMetric<T>& metric, const std::vector<std::type_identity_t<T>>& values) {
  metric.Enable();
  metric.StartSampling();
  for (const T value : values) metric.Update(value);
}

TEST(ValueMetric, DropsValuesWhileDisabled) {
  kr::ValueMetric<long> metric;
  metric.Update(5);
  EXPECT_EQ(metric.ToString(), "Disabled");
  EXPECT_EQ(metric.GetValue().ToString(), "{}");
  EXPECT_THROW(metric.StartSampling(), std::logic_error);
  metric.Enable();
  EXPECT_EQ(metric.ToString(), "0");
  // Enabled but never updated, the value is null although the text already shows 0.
  EXPECT_TRUE(metric.GetValue().IsNull());
  metric.Update(7);
  EXPECT_EQ(metric.GetValue().AsInt64(), 7);
}

TEST(ValueMetric, SummaryCoversTheNewestSamplesOfTheWindow) {
  kr::ValueMetric<long> metric("", 3);
  sample(metric, {4, 1, 3, 2, 4});
  // Of the five values the window keeps 3, 2 and 4. The quartiles fall at 2.5 and 3.5 and are cut
  // to the whole numbers 2 and 3.
  EXPECT_EQ(metric.TakeSummary().ToString(),
            R"({"lowerQuartile":2,"max":4,"mean":3,"median":3,"min":2,"sample_size":3,"truncated_sample_size":true,)"
            R"("upperQuartile":3})");
  // TakeSummary() emptied the window, but sampling goes on, so the summary has a size of zero
  // instead of being empty.
  EXPECT_EQ(metric.GetSummary().ToString(), R"({"sample_size":0})");
  EXPECT_EQ(metric.ToString(), "4 (mean: 0, min: 0, max: 0, over 0 samples)");
}

TEST(ValueMetric, RatesInterpolateQuartiles) {
  kr::ValueMetric<float> metric;
  sample(metric, {4.f, 2.f, 3.f, 1.f});
  const auto summary = metric.GetSummary();
  EXPECT_EQ(summary.Get("mean").AsDouble(), 2.5);
  EXPECT_EQ(summary.Get("median").AsDouble(), 2.5);
  // Among four sorted values the lower quartile lies at position 0.75, between 1 and 2, which
  // gives 1.75.
  EXPECT_EQ(summary.Get("lowerQuartile").AsDouble(), 1.75);
  EXPECT_EQ(summary.Get("upperQuartile").AsDouble(), 3.25);
}

TEST(ValueMetric, LargeValuesDoNotOverflow) {
  constexpr long most = std::numeric_limits<long>::max();
  kr::ValueMetric<long> metric("us", 10);
  sample(metric, {most, most, most, most - 4});
  const auto summary = metric.GetSummary();
  // A plain sum of the four values would overflow long. The last one is 4 too small, which lowers
  // the mean by 1.
  EXPECT_EQ(summary.Get("mean").AsInt64(), most - 1);
  EXPECT_EQ(summary.Get("lowerQuartile").AsInt64(), most - 1);
}

TEST(ValueMetric, TextShowsStatisticsAlsoAfterSampling) {
  kr::ValueMetric<float> metric("fps", 1000);
  sample(metric, {29.25f, 29.75f, 29.5f});
  metric.StopSampling();
  EXPECT_EQ(metric.GetSummary().ToString(), "{}");
  EXPECT_EQ(metric.ToString(), "29.5 fps (mean: 29.5, min: 29.25, max: 29.75, over 3 samples)");
}
