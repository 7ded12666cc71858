#include "client/session/DispatchQueue.h"

#include <algorithm>
#include <future>
#include <stdexcept>
#include <string>

using zell::MutexLock;

namespace {

[[noreturn]] void throw_aborted(const std::string& when) {
  throw std::runtime_error("Dispatch queue was aborted " + when);
}

}  // namespace

DispatchQueue::DispatchQueue(DispatchQueue&& other)
    : cap_([&other] {
        const MutexLock lock(other.mutex_);
        return other.cap_;
      }()) {
  Append(other);
}

// --- Queuing

void DispatchQueue::Changed() {
  ++changes_;
  changed_.notify_all();
}

void DispatchQueue::Push(Thunk thunk, bool keep_to_cap) {
  const MutexLock lock(mutex_);
  if (keep_to_cap && ready_.size() >= cap_) return;
  ready_.push_back(std::move(thunk));
  OnQueued();
  Changed();
}

void DispatchQueue::PushAt(TimePoint due, Thunk thunk) {
  const MutexLock lock(mutex_);
  later_.emplace(due, std::move(thunk));
  Changed();
}

void DispatchQueue::Append(DispatchQueue& other) {
  std::deque<Thunk> ready;
  std::multimap<TimePoint, Thunk> later;
  {
    const MutexLock lock(other.mutex_);
    ready.swap(other.ready_);
    later.swap(other.later_);
  }
  const MutexLock lock(mutex_);
  std::move(ready.begin(), ready.end(), std::back_inserter(ready_));
  later_.merge(later);
  OnQueued();
  Changed();
}

// --- Running

void DispatchQueue::PromoteDue() {
  const auto end = later_.lower_bound(std::chrono::steady_clock::now());
  for (auto due = later_.begin(); due != end; ++due) ready_.push_back(std::move(due->second));
  later_.erase(later_.begin(), end);
}

DispatchQueue::Thunk DispatchQueue::TakeNext() {
  if (ready_.empty() && !later_.empty()) PromoteDue();
  if (ready_.empty()) return nullptr;
  Thunk thunk = std::move(ready_.front());
  ready_.pop_front();
  return thunk;
}

bool DispatchQueue::RunNext() {
  Thunk thunk;
  {
    const MutexLock lock(mutex_);
    thunk = TakeNext();
  }
  if (thunk) (*thunk)();
  return thunk != nullptr;
}

bool DispatchQueue::RunNextOrRequeue() {
  Thunk thunk;
  {
    const MutexLock lock(mutex_);
    thunk = TakeNext();
  }
  if (!thunk) return false;
  try {
    (*thunk)();
  } catch (...) {
    const MutexLock lock(mutex_);
    ready_.push_front(std::move(thunk));
    throw;
  }
  return true;
}

uint32_t DispatchQueue::RunAll() {
  uint32_t ran = 0;
  while (RunNext()) ++ran;
  return ran;
}

bool DispatchQueue::DiscardNext() {
  Thunk thunk;  // destroyed after the lock
  const MutexLock lock(mutex_);
  thunk = TakeNext();
  if (!thunk && !later_.empty()) thunk = std::move(later_.extract(later_.begin()).mapped());
  return thunk != nullptr;
}

bool DispatchQueue::HasReady() const {
  const MutexLock lock(mutex_);
  return !ready_.empty();
}

void DispatchQueue::Abort(bool run_remaining) {
  std::deque<Thunk> remaining;
  std::multimap<TimePoint, Thunk> dropped;
  {
    const MutexLock lock(mutex_);
    cap_ = 0;
    aborted_ = true;
    remaining.swap(ready_);
    dropped.swap(later_);
    Changed();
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

// --- Waiting

// A barrier is a call that keeps a promise. Whoever drops the call breaks it.
void DispatchQueue::Barrier() {
  std::promise<void> passed;
  std::future<void> passing = passed.get_future();
  Post([passed = std::move(passed)]() mutable { passed.set_value(); });
  try {
    passing.get();
  } catch (const std::future_error&) {
    throw_aborted("while a barrier was invoked");
  }
}

bool DispatchQueue::Barrier(std::chrono::nanoseconds timeout) {
  if (timeout.count() == 0) return !HasReady();
  std::promise<void> passed;
  std::future<void> passing = passed.get_future();
  {
    const MutexLock lock(mutex_);
    if (aborted_) throw_aborted("before a timed wait was attempted");
  }
  Push(MakeThunk([passed = std::move(passed)]() mutable { passed.set_value(); }), false);
  if (passing.wait_for(timeout) != std::future_status::ready) return false;
  try {
    passing.get();
    return true;
  } catch (const std::future_error&) {
    throw_aborted("during a timed wait");
  }
}

bool DispatchQueue::WaitForEvent(TimePoint deadline) {
  MutexLock lock(mutex_);
  if (aborted_) throw_aborted("prior to waiting for an event");
  const uint64_t wakes = wakes_;
  while (true) {
    if (const Thunk thunk = TakeNext()) {
      lock.unlock();
      (*thunk)();
      return true;
    }
    if (deadline == TimePoint::max() && wakes != wakes_) return true;
    if (std::chrono::steady_clock::now() >= deadline) return false;
    const TimePoint next = later_.empty() ? deadline : std::min(deadline, later_.begin()->first);
    const uint64_t changes = changes_;
    changed_.wait_until(lock, next, [&]() ZELL_REQUIRES(mutex_) { return changes != changes_; });
    if (aborted_) throw_aborted("while waiting for an event");
  }
}

void DispatchQueue::WakeWaiters() {
  const MutexLock lock(mutex_);
  ++wakes_;
  Changed();
}
