// The metric of the server: the latest value, and statistics over the values before it.
#pragma once

#include <cstdint>
#include <deque>
#include <optional>
#include <string>

#include "foundation/metrics/Metric.h"

namespace kr {

// T is long for ids, times and durations, and float for rates. With a window, only that many of the newest samples
// are kept, and the text form shows their statistics.
template <typename T>
class ValueMetric : public BaseSamplableMetric<T> {
 public:
  explicit ValueMetric(std::string unit = {}, uint64_t window = 0);

 protected:
  zell::JsonValue GetValueImpl() override;
  std::string ToStringImpl() override;
  void UpdateImpl(T value) override;
  zell::JsonValue GetSummaryImpl() override;
  void ClearSamplesImpl() override;

 private:
  std::optional<T> last_value_;
  std::deque<T> samples_;   // in the order of their arrival
  bool truncated_ = false;  // samples were dropped for the window since the last clear
  const uint64_t window_;   // 0: no limit
  const std::string unit_;
};

}  // namespace kr
