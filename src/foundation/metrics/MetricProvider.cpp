#include "foundation/metrics/MetricProvider.h"

#include <fmt/format.h>

#include <stdexcept>
#include <utility>

#include "foundation/log/Logger.h"

namespace {

struct Registry {
  zell::Mutex mutex;
  // Guarded by mutex. Of several with one name the oldest is reported.
  std::multimap<std::string, MetricProvider*, std::less<>> providers;
};

Registry& registry() {
  static auto& registry = *new Registry;  // providers may outlive static objects
  return registry;
}

}  // namespace

MetricProvider::MetricProvider(std::string name, std::string display_name)
    : name_(std::move(name)), display_name_(display_name.empty() ? name_ : std::move(display_name)) {
  auto& [mutex, providers] = registry();
  const zell::MutexLock lock(mutex);
  providers.emplace(name_, this);
}

MetricProvider::~MetricProvider() {
  auto& [mutex, providers] = registry();
  const zell::MutexLock lock(mutex);
  std::erase_if(providers, [this](const auto& entry) { return entry.second == this; });
}

void MetricProvider::Add(const std::string& name, std::unique_ptr<kr::Metric> metric) {
  const zell::MutexLock lock(mutex_);
  if (!metrics_.try_emplace(name, std::move(metric)).second)
    throw std::invalid_argument("MetricProvider already has a metric for that name");
}

kr::Metric* MetricProvider::GetMetric(std::string_view name) {
  const zell::MutexLock lock(mutex_);
  const auto found = metrics_.find(name);
  return found == metrics_.end() ? nullptr : found->second.get();
}

std::vector<std::string> MetricProvider::Lines() {
  const zell::MutexLock lock(mutex_);
  std::vector<std::string> lines{display_name_ + " Report:"};
  for (const auto& [name, metric] : metrics_) lines.push_back(fmt::format(" - {} : {}", name, metric->ToString()));
  return lines;
}

void MetricProvider::Report() {
  for (const auto& line : Lines()) ZELL_LOG(stats, info, "{}", line);
}

std::vector<std::string> MetricProvider::Names() {
  auto& [mutex, providers] = registry();
  const zell::MutexLock lock(mutex);
  std::vector<std::string> names;
  for (const auto& [name, provider] : providers)
    if (names.empty() || names.back() != name) names.push_back(name);
  return names;
}

bool MetricProvider::Report(std::string_view name) {
  std::vector<std::string> lines;
  {
    auto& [mutex, providers] = registry();
    const zell::MutexLock lock(mutex);
    const auto found = providers.lower_bound(name);
    if (found == providers.end() || found->first != name) return false;
    lines = found->second->Lines();
  }
  for (const auto& line : lines) ZELL_LOG(stats, info, "{}", line);
  return true;
}
