// The hand-over point between two threads: first in, first out, without stale events.
#pragma once

#include <algorithm>
#include <chrono>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <utility>

#include "foundation/events/Event.h"
#include "foundation/metrics/StatsCounter.h"
#include "foundation/threads/Mutex.h"

namespace zell {

// Any number of threads push, one pops. T is Event or derives from it. A push drops every event that has outlived its
// use, wherever it stands, and counts it in "queue::<name>::dropped_events"; so a slow consumer's backlog stays short.
template <typename T>
class EventQueue {
 public:
  explicit EventQueue(const std::string& name)
      : dropped_events_(StatsCounter::instance().counter("queue::" + name + "::dropped_events")) {}

  void push(std::shared_ptr<T> event) ZELL_EXCLUDES(mutex_) {
    std::deque<std::shared_ptr<T>> stale;  // released after the lock
    const MutexLock lock(mutex_);
    if (closed_) return;
    events_.push_back(std::move(event));
    const auto first_stale = std::stable_partition(events_.begin(), events_.end(), [](const std::shared_ptr<T>& queued) {
      return queued->remaining_lifetime() > 0;
    });
    if (first_stale != events_.end()) {
      stale.assign(std::make_move_iterator(first_stale), std::make_move_iterator(events_.end()));
      events_.erase(first_stale, events_.end());
      dropped_events_ += stale.size();
    }
    not_empty_.notify_one();
  }

  // The oldest event, also when it has gone stale since the last push; null when none came in time or after a wake.
  std::shared_ptr<T> pop(std::chrono::milliseconds timeout) ZELL_EXCLUDES(mutex_) {
    MutexLock lock(mutex_);
    const auto is_called = [this]() ZELL_REQUIRES(mutex_) { return woken_ || !events_.empty(); };
    if (!is_called() && timeout.count() != 0) not_empty_.wait_for(lock, timeout, is_called);
    woken_ = false;
    if (events_.empty()) return nullptr;
    std::shared_ptr<T> event = std::move(events_.front());
    events_.pop_front();
    return event;
  }

  // Lets the pop that waits, or otherwise the next one, return without waiting: there is something else to do.
  void wake() ZELL_EXCLUDES(mutex_) {
    const MutexLock lock(mutex_);
    woken_ = true;
    not_empty_.notify_one();
  }

  // Later pushes do nothing; what is queued can still be popped.
  void close() ZELL_EXCLUDES(mutex_) {
    const MutexLock lock(mutex_);
    closed_ = true;
  }

 private:
  StatsCounter::Counter& dropped_events_;
  Mutex mutex_;
  Condition not_empty_;
  std::deque<std::shared_ptr<T>> events_ ZELL_GUARDED_BY(mutex_);
  bool woken_ ZELL_GUARDED_BY(mutex_) = false;
  bool closed_ ZELL_GUARDED_BY(mutex_) = false;
};

}  // namespace zell
