#include "server/main/StatsReporter.h"

#include <algorithm>
#include <cstdlib>
#include <istream>
#include <optional>
#include <stdexcept>
#include <string>

#include "foundation/json/JsonValue.h"
#include "foundation/json/SaturatingCast.h"
#include "foundation/metrics/MetricProvider.h"
#include "foundation/metrics/StatsCounter.h"

namespace zell {

namespace {

using std::chrono::seconds;

constexpr seconds usual_period{60};
constexpr seconds longest_period{1'000'000'000};  // more would leave the range of the clock

std::optional<float> number_in_environment(const char* variable) {
  const char* text = std::getenv(variable);
  if (!text) return std::nullopt;
  try {
    return std::stof(text);
  } catch (const std::logic_error&) {
    return std::nullopt;
  }
}

}  // namespace

StatsReporter::StatsReporter(std::chrono::milliseconds period)
    : thread_([this, period](const std::stop_token& stop) { run(stop, period); }) {}

void StatsReporter::run(const std::stop_token& stop, std::chrono::milliseconds period) {
  while (true) {
    {
      MutexLock lock(mutex_);
      wake_.wait_for(lock, stop, period, [] { return false; });
    }
    if (stop.stop_requested()) return;
    StatsCounter::instance().logStats();
    if (!std::getenv("LIBVESK_LOG_METRICS")) continue;
    for (const auto& name : MetricProvider::Names()) MetricProvider::Report(name);
  }
}

seconds ReadStatsPeriod(std::istream& service_config) {
  JsonValue config;
  JsonValue::Read(service_config, config);
  const auto* setting = config.Find("log_stats_timeout");
  auto minutes = number_in_environment("LIBVESK_LOG_STATS_TIMEOUT");
  if (!minutes && setting) minutes = setting->AsFloat();
  if (!minutes) return usual_period;

  const seconds period{SaturatingCast<int64_t>(*minutes * 60)};
  return period < seconds{1} ? usual_period : std::min(period, longest_period);
}

}  // namespace zell
