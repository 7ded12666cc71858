/*
 * Keeps the latest value of a metric and a queue of samples, and turns the queue into statistics
 * when somebody asks. UpdateImpl() sets the value each time but queues it just while sampling is
 * on. The text form and the summary hand a copy of the queue to sum_up(), so the cost of sorting
 * falls on the reader and not on the update. Clearing drops the samples and leaves the latest
 * value.
 */
#include "foundation/metrics/ValueMetric.h"

#include <fmt/format.h>

#include <algorithm>
#include <numeric>
#include <type_traits>
#include <utility>
#include <vector>

namespace kr {

namespace {

// Sums of time stamps leave 64 bits; rates are summed in their own precision.
template <typename T>
using Sum = std::conditional_t<std::is_integral_v<T>, __int128, T>;

template <typename T>
struct Statistics {
  T min, max, mean, median, lower_quartile, upper_quartile;
};

// (4 - weight) parts of `near` and `weight` parts of `far`, of four in all.
template <typename T>
T between(T near, T far, size_t weight) {
  return static_cast<T>((static_cast<Sum<T>>(4 - weight) * near + static_cast<Sum<T>>(weight) * far) / 4);
}

template <typename T>
Statistics<T> sum_up(std::vector<T> samples) {
  // Sorts its own copy, because UpdateImpl() relies on the order of arrival to drop the oldest
  // sample. There must be at least one sample, so both callers test for an empty queue first.
  std::sort(samples.begin(), samples.end());
  const size_t n = samples.size();
  // Quartiles lie (n - 1) / 4 positions in from each end and are interpolated. For 10, 20, 30, 40
  // the weight is 3: the lower one is (1 * 10 + 3 * 20) / 4 and the upper one (1 * 40 + 3 * 30) /
  // 4, which is 17 and 32 for long, 17.5 and 32.5 for float.
  const size_t below = (n - 1) / 4, above = 3 * n / 4, weight = (n - 1) % 4;

  Statistics<T> result;
  result.min = samples.front();
  result.max = samples.back();
  result.mean = static_cast<T>(std::accumulate(samples.begin(), samples.end(), Sum<T>{}) / static_cast<Sum<T>>(n));
  // For an odd count both indexes are the middle one; four samples give 1 and 2.
  result.median = static_cast<T>((static_cast<Sum<T>>(samples[(n - 1) / 2]) + samples[n / 2]) / 2);
  result.lower_quartile = weight == 0 ? samples[below] : between(samples[below], samples[below + 1], weight);
  result.upper_quartile = weight == 0 ? samples[above] : between(samples[above], samples[above - 1], weight);
  return result;
}

zell::JsonValue to_json(long value) {
  return int64_t{value};
}
zell::JsonValue to_json(float value) {
  return double{value};
}

}  // namespace

template <typename T>
ValueMetric<T>::ValueMetric(std::string unit, uint64_t window) : window_(window), unit_(std::move(unit)) {}

template <typename T>
zell::JsonValue ValueMetric<T>::GetValueImpl() {
  return last_value_ ? to_json(*last_value_) : zell::JsonValue();
}

template <typename T>
std::string ValueMetric<T>::ToStringImpl() {
  const auto value = fmt::format("{}{}{}", last_value_.value_or(0), unit_.empty() ? "" : " ", unit_);
  if (window_ == 0) return value;
  const auto statistics = samples_.empty() ? Statistics<T>{} : sum_up<T>({samples_.begin(), samples_.end()});
  return fmt::format("{} (mean: {}, min: {}, max: {}, over {} samples)", value, statistics.mean, statistics.min,
                     statistics.max, samples_.size());
}

template <typename T>
void ValueMetric<T>::UpdateImpl(T value) {
  last_value_ = value;
  if (!this->sampling_) return;
  samples_.push_back(value);
  if (window_ == 0) return;
  while (samples_.size() > window_) {
    samples_.pop_front();
    truncated_ = true;
  }
}

template <typename T>
zell::JsonValue ValueMetric<T>::GetSummaryImpl() {
  zell::JsonValue::Hash summary{{"sample_size", uint64_t{samples_.size()}}};
  if (truncated_) summary["truncated_sample_size"] = true;
  if (samples_.empty()) return summary;
  const auto statistics = sum_up<T>({samples_.begin(), samples_.end()});
  summary["min"] = to_json(statistics.min);
  summary["max"] = to_json(statistics.max);
  summary["mean"] = to_json(statistics.mean);
  summary["median"] = to_json(statistics.median);
  summary["lowerQuartile"] = to_json(statistics.lower_quartile);
  summary["upperQuartile"] = to_json(statistics.upper_quartile);
  return summary;
}

template <typename T>
void ValueMetric<T>::ClearSamplesImpl() {
  samples_.clear();
  truncated_ = false;
}

// The member templates are defined in this source, so a further T needs its own line here to link.
template class ValueMetric<long>;
template class ValueMetric<float>;

}  // namespace kr
