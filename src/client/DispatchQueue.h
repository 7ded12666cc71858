// Calls put off until a thread has time for them.
#pragma once

#include <cstddef>
#include <deque>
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

// Any thread queues; whichever thread asks runs the calls, one at a time, in order and without the lock.
class DispatchQueue {
 public:
  explicit DispatchQueue(size_t cap = 1024) : cap_(cap) {}

  // Drops the call when `cap` others are pending, or after Abort.
  template <typename Callable>
  void Post(Callable callable) {
    Push(std::make_unique<linkwright::DispatchThunk<Callable>>(std::move(callable)));
  }

  // False when there was none. What the call throws comes out here; the call is gone then, too.
  bool RunNext();
  bool HasReady() const;

  // Ends the queue. The calls still pending run once more if asked to: one that throws std::runtime_error doesn't stop
  // the others, any other exception does.
  void Abort(bool run_remaining = false);

 private:
  using Thunk = std::unique_ptr<linkwright::DispatchThunkBase>;

  void Push(Thunk thunk);

  mutable zell::Mutex mutex_;
  size_t cap_ ZELL_GUARDED_BY(mutex_);  // 0 once aborted
  std::deque<Thunk> ready_ ZELL_GUARDED_BY(mutex_);
};
