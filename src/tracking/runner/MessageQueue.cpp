/*
 * Keeps the messages in order under one mutex and counts the reloads among them as they come and
 * go. A message read with front still counts in size and reloads until pop takes it out. Waiting
 * threads sleep on one condition, which a push and every opening or closing wake.
 */
#include "tracking/runner/MessageQueue.h"

#include <utility>

#include "tracking/runner/Messages.h"

namespace zell::tracking_runner {
namespace {

bool is_reload(const Message& message) {
  return message.type() == MessageType::Reload;
}

}  // namespace

void MessageQueue::push(std::shared_ptr<Message> message) {
  {
    const MutexLock lock(mutex_);
    // Must come before the move, which leaves `message` null.
    reloads_ += is_reload(*message);
    messages_.push_back(std::move(message));
  }
  changed_.notify_all();
}

size_t MessageQueue::size() const {
  const MutexLock lock(mutex_);
  return messages_.size();
}

size_t MessageQueue::reloads() const {
  const MutexLock lock(mutex_);
  return reloads_;
}

std::shared_ptr<Message> MessageQueue::front() const {
  const MutexLock lock(mutex_);
  return has_message() ? messages_.front() : nullptr;
}

// The queue must hold a message, since this doesn't check; whether it is open makes no difference.
void MessageQueue::pop() {
  std::shared_ptr<Message> message;  // released after the lock
  const MutexLock lock(mutex_);
  message = std::move(messages_.front());
  messages_.pop_front();
  reloads_ -= is_reload(*message);
}

// While the queue is closed, this sits out the timeout even with messages inside.
void MessageQueue::wait_for_message(std::chrono::milliseconds timeout) {
  MutexLock lock(mutex_);
  changed_.wait_for(lock, timeout, [this]() ZELL_REQUIRES(mutex_) { return has_message(); });
}

void MessageQueue::set_open(bool open) {
  const MutexLock lock(mutex_);
  open_ = open;
  changed_.notify_all();
}

}  // namespace zell::tracking_runner
