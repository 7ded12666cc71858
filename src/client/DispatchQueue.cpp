/*
 * Calls wait in a deque under the lock and run after it is released, so a running call may queue
 * others or abort the queue itself.
 */
#include "client/DispatchQueue.h"

#include <stdexcept>

using zell::MutexLock;

void DispatchQueue::Push(Thunk thunk) {
  const MutexLock lock(mutex_);
  if (ready_.size() < cap_) ready_.push_back(std::move(thunk));
}

bool DispatchQueue::HasReady() const {
  const MutexLock lock(mutex_);
  return !ready_.empty();
}

bool DispatchQueue::RunNext() {
  Thunk thunk;
  {
    const MutexLock lock(mutex_);
    if (ready_.empty()) return false;
    thunk = std::move(ready_.front());
    ready_.pop_front();
  }
  (*thunk)();
  return true;
}

void DispatchQueue::Abort(bool run_remaining) {
  std::deque<Thunk> remaining;
  {
    const MutexLock lock(mutex_);
    // A cap of 0 makes the size test in Push fail, so nothing can enter once the pending calls are
    // swapped out.
    cap_ = 0;
    remaining.swap(ready_);
  }
  if (!run_remaining) return;
  for (const Thunk& thunk : remaining) {
    try {
      (*thunk)();
    } catch (const std::runtime_error&) {
      // The next ones have nothing to do with it.
    } catch (...) {
      return;
    }
  }
}
