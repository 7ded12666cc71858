// Calls put off until a thread has time for them.
#pragma once

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <map>
#include <memory>
#include <utility>

#include "foundation/threads/Mutex.h"

namespace linkwright {

struct DispatchThunkBase {
  virtual ~DispatchThunkBase() = default;
  virtual void operator()() = 0;
};

// Any callable, also one that can't be copied.
template <typename Callable>
struct DispatchThunk final : DispatchThunkBase {
  explicit DispatchThunk(Callable call) : callable(std::move(call)) {}
  void operator()() override { callable(); }
  Callable callable;
};

}  // namespace linkwright

// Any thread queues; whichever thread asks runs the calls, one at a time, in order and without the lock. What a call
// throws comes out of the function that ran it; the call is gone then, too. Calls still queued at the end don't run.
class DispatchQueue {
 public:
  using TimePoint = std::chrono::steady_clock::time_point;

  explicit DispatchQueue(size_t cap = 1024) : cap_(cap) {}
  DispatchQueue(DispatchQueue&& other);  // with all its calls
  virtual ~DispatchQueue() = default;

  // Drops the call when `cap` others are ready, or after Abort.
  template <typename Callable>
  void Post(Callable callable) {
    Push(MakeThunk(std::move(callable)), true);
  }
  // Makes the call ready, behind the others, once that time has passed.
  template <typename Callable>
  void PostAt(TimePoint due, Callable callable) {
    PushAt(due, MakeThunk(std::move(callable)));
  }
  void Append(DispatchQueue& other);  // takes over all its calls

  bool RunNext();           // false when none was ready
  bool RunNextOrRequeue();  // a call that throws stays the next one
  uint32_t RunAll();        // until none is ready; tells how many ran
  bool DiscardNext();       // without running it; the earliest of the later ones when none is ready
  bool HasReady() const;

  // Ends the queue. The calls that are ready run once more if asked to: one that throws std::runtime_error doesn't stop
  // the others, any other exception does.
  void Abort(bool run_remaining = false);

  // Waits until all calls queued before have run. Throws std::runtime_error when they never will. The timed form gives
  // up with false; with no time at all it only tells whether none is ready.
  void Barrier();
  bool Barrier(std::chrono::nanoseconds timeout);

  // Waits for a call and runs it; false when the time was over first. Throws std::runtime_error once aborted. Without a
  // deadline WakeWaiters ends it, too.
  void WaitForEvent() { WaitForEvent(TimePoint::max()); }
  bool WaitForEvent(std::chrono::milliseconds timeout) {
    return WaitForEvent(std::chrono::steady_clock::now() + timeout);
  }
  bool WaitForEvent(TimePoint deadline);
  void WakeWaiters();

 protected:
  // For a derived queue that has to tell its thread. The lock is held.
  virtual void OnQueued() {}

 private:
  using Thunk = std::unique_ptr<linkwright::DispatchThunkBase>;

  template <typename Callable>
  static Thunk MakeThunk(Callable callable) {
    return std::make_unique<linkwright::DispatchThunk<Callable>>(std::move(callable));
  }
  void Push(Thunk thunk, bool keep_to_cap) ZELL_EXCLUDES(mutex_);
  void PushAt(TimePoint due, Thunk thunk) ZELL_EXCLUDES(mutex_);
  void Changed() ZELL_REQUIRES(mutex_);     // wakes whoever waits
  void PromoteDue() ZELL_REQUIRES(mutex_);  // to the ready calls
  Thunk TakeNext() ZELL_REQUIRES(mutex_);   // null when none is ready

  mutable zell::Mutex mutex_;
  zell::Condition changed_;
  size_t cap_ ZELL_GUARDED_BY(mutex_);
  bool aborted_ ZELL_GUARDED_BY(mutex_) = false;
  uint64_t changes_ ZELL_GUARDED_BY(mutex_) = 0;
  uint64_t wakes_ ZELL_GUARDED_BY(mutex_) = 0;
  std::deque<Thunk> ready_ ZELL_GUARDED_BY(mutex_);
  std::multimap<TimePoint, Thunk> later_ ZELL_GUARDED_BY(mutex_);
};
