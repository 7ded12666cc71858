// A mutex for long waits that nobody loses.
#pragma once

#include <cstdint>

#include "foundation/threads/Mutex.h"

namespace zell {

// Serves the threads in the order in which they came. An ordinary mutex would starve whoever waits for a thread that
// takes it again at once, as the frame loop does.
class ZELL_CAPABILITY("mutex") TicketMutex {
 public:
  void lock() ZELL_ACQUIRE() {
    MutexLock lock(mutex_);
    const uint64_t ticket = next_ticket_++;
    served_.wait(lock, [&]() ZELL_REQUIRES(mutex_) { return now_serving_ == ticket; });
  }
  void unlock() ZELL_RELEASE() {
    const MutexLock lock(mutex_);
    ++now_serving_;
    served_.notify_all();
  }

 private:
  Mutex mutex_;
  Condition served_;
  uint64_t next_ticket_ ZELL_GUARDED_BY(mutex_) = 0;
  uint64_t now_serving_ ZELL_GUARDED_BY(mutex_) = 0;
};

class ZELL_SCOPED_CAPABILITY TicketLock {
 public:
  explicit TicketLock(TicketMutex& mutex) ZELL_ACQUIRE(mutex) : mutex_(mutex) { mutex_.lock(); }
  ~TicketLock() ZELL_RELEASE() { mutex_.unlock(); }
  TicketLock(const TicketLock&) = delete;
  TicketLock& operator=(const TicketLock&) = delete;

 private:
  TicketMutex& mutex_;
};

}  // namespace zell
