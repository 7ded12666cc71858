// A named group of metrics, and the process-wide list of such groups that the statistics log goes through.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/metrics/ValueMetric.h"
#include "foundation/threads/Mutex.h"

// One component owns a provider and records its values there. The provider is listed under its name while it lives;
// when the name is taken, the first one stays listed and the others aren't reported. Any thread may use it.
class MetricProvider {
 public:
  explicit MetricProvider(std::string name, std::string display_name = {});
  ~MetricProvider();
  MetricProvider(const MetricProvider&) = delete;
  MetricProvider& operator=(const MetricProvider&) = delete;

  // T is long or float. The metric starts disabled and lives as long as the provider. Throws when the name is taken.
  template <typename T>
  kr::ValueMetric<T>& CreateMetric(const std::string& name, std::string unit = {}, uint64_t window = 0) {
    auto metric = std::make_unique<kr::ValueMetric<T>>(std::move(unit), window);
    auto& result = *metric;
    Add(name, std::move(metric));
    return result;
  }
  // Null when there is none.
  kr::Metric* GetMetric(std::string_view name);

  // Writes the metrics to the "stats" logger, sorted by name.
  void Report();

  static std::vector<std::string> Names();
  // Reports the provider listed under the name; false when there is none. It may go away at any time: its text is
  // taken while it can't.
  static bool Report(std::string_view name);

 private:
  void Add(const std::string& name, std::unique_ptr<kr::Metric> metric);
  std::vector<std::string> Lines();

  // Locks are taken in this order: the list of providers, a provider, a metric.
  zell::Mutex mutex_;
  std::map<std::string, std::unique_ptr<kr::Metric>, std::less<>> metrics_ ZELL_GUARDED_BY(mutex_);
  const std::string name_;
  const std::string display_name_;
};
