// Measures how long the nested stages of a thread's work take.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// Every thread has its own profiler, so nothing here locks, and a report shows only the stages of the calling thread.
// Stages are opened and closed through ProfiledScope.
class ScopeProfiler {
 public:
  // Milliseconds over the samples kept of one stage.
  struct Row {
    std::string name;  // indented by its depth
    double average, minimum, maximum, deviation;
  };

  static ScopeProfiler& instance();

  ScopeProfiler();
  ~ScopeProfiler();
  ScopeProfiler(const ScopeProfiler&) = delete;
  ScopeProfiler& operator=(const ScopeProfiler&) = delete;

  // Keeps the newest `ring_size` durations, at least one; the size of the stage's first opening holds.
  void BeginScope(std::string_view name, size_t ring_size);
  void EndScope() noexcept;  // only while a scope is open

  // Writes the table to the "performance" logger, which drops it as long as that logger is off.
  void Report() const;
  std::vector<Row> Rows() const;  // parents before their children, siblings in the order of their first opening

  // The same as BeginScope and EndScope, for times that the caller gives in nanoseconds.
  void BeginScopeAt(std::string_view name, size_t ring_size, int64_t now);
  void EndScopeAt(int64_t now) noexcept;

 private:
  struct Scope;

  std::unique_ptr<Scope> root_;
  Scope* innermost_;  // root_ while no scope is open
};

// Opens a scope of the calling thread for its own lifetime.
class ProfiledScope {
 public:
  explicit ProfiledScope(std::string_view name, size_t ring_size = 60) {
    ScopeProfiler::instance().BeginScope(name, ring_size);
  }
  ~ProfiledScope() { ScopeProfiler::instance().EndScope(); }
  ProfiledScope(const ProfiledScope&) = delete;
  ProfiledScope& operator=(const ProfiledScope&) = delete;
};
