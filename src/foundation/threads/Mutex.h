// The mutex, the locker and the condition variable of the whole system. They are the standard library's, with the
// annotations that let clang check which lock guards what. Valid C++17.
#pragma once

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <utility>
#if __cplusplus >= 202002L
#include <stop_token>
#endif

#include "foundation/threads/ThreadSafety.h"

namespace zell {

class ZELL_CAPABILITY("mutex") Mutex {
 public:
  void lock() ZELL_ACQUIRE() { mutex_.lock(); }
  void unlock() ZELL_RELEASE() { mutex_.unlock(); }
  bool try_lock() ZELL_TRY_ACQUIRE(true) { return mutex_.try_lock(); }

 private:
  std::mutex mutex_;
};

// Holds a mutex to the end of its scope, or until unlock().
class ZELL_SCOPED_CAPABILITY MutexLock {
 public:
  explicit MutexLock(Mutex& mutex) ZELL_ACQUIRE(mutex) : lock_(mutex) {}
  MutexLock(Mutex& mutex, std::adopt_lock_t adopt) ZELL_REQUIRES(mutex) : lock_(mutex, adopt) {}  // after try_lock()
  ~MutexLock() ZELL_RELEASE() {}

  void lock() ZELL_ACQUIRE() { lock_.lock(); }
  void unlock() ZELL_RELEASE() { lock_.unlock(); }

 private:
  friend class Condition;
  std::unique_lock<Mutex> lock_;
};

// Waits for what other threads change under the lock. Say in the predicate which lock it needs:
//
//   MutexLock lock(mutex_);
//   changed_.wait(lock, [this]() ZELL_REQUIRES(mutex_) { return !queue_.empty(); });
class Condition {
 public:
  void notify_one() { condition_.notify_one(); }
  void notify_all() { condition_.notify_all(); }

  template <typename Predicate>
  void wait(MutexLock& lock, Predicate predicate) {
    condition_.wait(lock.lock_, std::move(predicate));
  }

  // The others return what the predicate says in the end: false when the time ran out or a stop was requested.
  template <typename Duration, typename Predicate>
  bool wait_for(MutexLock& lock, Duration duration, Predicate predicate) {
    return condition_.wait_for(lock.lock_, duration, std::move(predicate));
  }
  template <typename TimePoint, typename Predicate>
  bool wait_until(MutexLock& lock, TimePoint deadline, Predicate predicate) {
    return condition_.wait_until(lock.lock_, deadline, std::move(predicate));
  }
#if __cplusplus >= 202002L
  template <typename Predicate>
  bool wait(MutexLock& lock, std::stop_token stop, Predicate predicate) {
    return condition_.wait(lock.lock_, std::move(stop), std::move(predicate));
  }
  template <typename Duration, typename Predicate>
  bool wait_for(MutexLock& lock, std::stop_token stop, Duration duration, Predicate predicate) {
    return condition_.wait_for(lock.lock_, std::move(stop), duration, std::move(predicate));
  }
#endif

 private:
  std::condition_variable_any condition_;
};

}  // namespace zell
