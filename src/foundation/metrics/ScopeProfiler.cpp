#include "foundation/metrics/ScopeProfiler.h"

#include <algorithm>
#include <cmath>
#include <numeric>

#include "foundation/log/Logger.h"
#include "foundation/system/Clock.h"

// A stage below one parent. Stages are never removed, so a running system allocates nothing.
struct ScopeProfiler::Scope {
  Scope(std::string_view name, Scope* parent, size_t ring_size)
      : name(name), parent(parent), durations(std::max<size_t>(ring_size, 1)) {}

  const std::string name;
  Scope* const parent;  // null for the root
  std::vector<std::unique_ptr<Scope>> children;
  std::vector<int64_t> durations;  // a ring of nanoseconds
  size_t next = 0;
  size_t count = 0;
  int64_t start = 0;

  Scope& child(std::string_view child_name, size_t ring_size) {
    for (const auto& child : children)
      if (child->name == child_name) return *child;
    return *children.emplace_back(std::make_unique<Scope>(child_name, this, ring_size));
  }

  // The divisions drop what is below a microsecond, as a table in milliseconds needs no more.
  Row row(size_t depth) const {
    Row row{std::string(3 * depth, ' ') + name, 0, 0, 0, 0};
    if (count == 0) return row;
    const auto end = durations.begin() + static_cast<std::ptrdiff_t>(count);
    const auto [shortest, longest] = std::minmax_element(durations.begin(), end);
    const int64_t average = std::accumulate(durations.begin(), end, int64_t{0}) / static_cast<int64_t>(count);
    double squares = 0;
    for (auto duration = durations.begin(); duration != end; ++duration)
      squares += std::pow(static_cast<double>(*duration - average), 2);
    const auto deviation = static_cast<int64_t>(std::sqrt(squares / static_cast<double>(count)));
    const auto milliseconds = [](int64_t nanoseconds) { return static_cast<double>(nanoseconds / 1000) / 1000.0; };
    row.average = milliseconds(average);
    row.minimum = milliseconds(*shortest);
    row.maximum = milliseconds(*longest);
    row.deviation = milliseconds(deviation);
    return row;
  }

  void add_rows(std::vector<Row>& rows, size_t depth) const {
    for (const auto& child : children) {
      rows.push_back(child->row(depth));
      child->add_rows(rows, depth + 1);
    }
  }
};

ScopeProfiler& ScopeProfiler::instance() {
  static thread_local ScopeProfiler profiler;
  return profiler;
}

ScopeProfiler::ScopeProfiler() : root_(std::make_unique<Scope>("", nullptr, 1)), innermost_(root_.get()) {}

ScopeProfiler::~ScopeProfiler() = default;

void ScopeProfiler::BeginScope(std::string_view name, size_t ring_size) {
  BeginScopeAt(name, ring_size, zell::SteadyNanoseconds());
}

void ScopeProfiler::EndScope() noexcept {
  EndScopeAt(zell::SteadyNanoseconds());
}

void ScopeProfiler::BeginScopeAt(std::string_view name, size_t ring_size, int64_t now) {
  innermost_ = &innermost_->child(name, ring_size);
  innermost_->start = now;
}

void ScopeProfiler::EndScopeAt(int64_t now) noexcept {
  Scope& scope = *innermost_;
  scope.durations[scope.next] = now - scope.start;
  scope.next = (scope.next + 1) % scope.durations.size();
  scope.count = std::min(scope.count + 1, scope.durations.size());
  innermost_ = scope.parent;
}

std::vector<ScopeProfiler::Row> ScopeProfiler::Rows() const {
  std::vector<Row> rows;
  root_->add_rows(rows, 0);
  return rows;
}

void ScopeProfiler::Report() const {
  using kestrover::log::Level;
  const auto& logger = kestrover::log::performance_logger();
  if (!logger->should_log(Level::info)) return;
  logger->log(Level::info,
              fmt::format("{:<40}{:<12}{:<12}{:<12}{:<12}", "Scope", "Average", "Min", "Max", "Deviation"));
  for (const auto& [name, average, minimum, maximum, deviation] : Rows())
    logger->log(Level::info,
                fmt::format("{:<40}{:<12g}{:<12g}{:<12g}{:<12g}", name, average, minimum, maximum, deviation));
}
