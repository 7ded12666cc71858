// The messages that wait for a tracking runner.
#pragma once

#include <chrono>
#include <cstddef>
#include <deque>
#include <memory>

#include "foundation/threads/Mutex.h"

namespace zell::tracking_runner {

class Message;

// Any thread pushes, the frame loop takes them out. While the queue is closed, messages wait in it.
class MessageQueue {
 public:
  // The queue is closed for as long as this lives.
  struct Reopen {
    void operator()(MessageQueue* queue) const { queue->set_open(true); }
  };
  using Closed = std::unique_ptr<MessageQueue, Reopen>;

  Closed close() {
    set_open(false);
    return Closed(this);
  }

  void push(std::shared_ptr<Message> message) ZELL_EXCLUDES(mutex_);
  size_t size() const ZELL_EXCLUDES(mutex_);
  size_t reloads() const ZELL_EXCLUDES(mutex_);  // how many of them are a ReloadMessage
  // The oldest message, which stays in place until `pop`; null when the queue is empty or closed.
  std::shared_ptr<Message> front() const ZELL_EXCLUDES(mutex_);
  void pop() ZELL_EXCLUDES(mutex_);
  void wait_for_message(std::chrono::milliseconds timeout) ZELL_EXCLUDES(mutex_);

 private:
  void set_open(bool open) ZELL_EXCLUDES(mutex_);
  bool has_message() const ZELL_REQUIRES(mutex_) { return open_ && !messages_.empty(); }

  mutable Mutex mutex_;
  Condition changed_;
  std::deque<std::shared_ptr<Message>> messages_ ZELL_GUARDED_BY(mutex_);
  size_t reloads_ ZELL_GUARDED_BY(mutex_) = 0;
  bool open_ ZELL_GUARDED_BY(mutex_) = true;
};

}  // namespace zell::tracking_runner
