/*
 * Queues the protocol messages and image parts a connection delivers and hands them to the polling
 * thread in order of arrival. The observer callback appends and wakes the waiter, waitForMessage()
 * shows the front header, and receive() takes that message. The queue and its byte count change
 * together under mutex_, so whatever removes an entry must also subtract its size.
 */
#include "client/transport/IPCEndPointImpl.h"

#include <algorithm>

#include "foundation/system/Clock.h"
#include "wire/protocol/FrameTypes.h"

namespace zell::glue {

namespace {

constexpr uint16_t kObservedTypes[] = {EnvelopeFrame, ImagePartFrame, LastImagePartFrame};
constexpr int64_t kStaleAge = 2'000'000'000;  // nanoseconds

}  // namespace

void IPCEndPointImpl::observe() {
  for (const uint16_t type : kObservedTypes) connection_->addMessageObserver(type, this);
}

void IPCEndPointImpl::stop_observing() {
  for (const uint16_t type : kObservedTypes) connection_->removeMessageObserver(type, this);
}

bool IPCEndPointImpl::send(const void* data, size_t size) {
  return connection_->send(EnvelopeFrame, {data, size});
}

bool IPCEndPointImpl::close() {
  const std::shared_ptr<IPCClient> owner = owner_.lock();
  if (owner) owner->close();
  return owner != nullptr;
}

void IPCEndPointImpl::onMessage(const std::shared_ptr<vek::net::Connection>&, uint16_t type,
                                const vek::net::DataView& payload) {
  const MessageHeader header{.kind = type == EnvelopeFrame ? ReceivedKind::kProtocol : ReceivedKind::kImagePart,
                             .length = payload.size,
                             .final = type == LastImagePartFrame,
                             .clock_stamp = ZellClockNow()};
  // The payload is copied before the lock is taken, so a large image part doesn't hold up the
  // polling thread.
  ReceivedMessage message{SteadyNanoseconds(), header, {payload.data, payload.data + payload.size}};
  MutexLock lock(mutex_);
  queued_bytes_ += payload.size;
  queue_.push_back(std::move(message));
  // Checked only at a final part, so the queue ends with a complete image and dropping never
  // leaves the start of one cut off.
  if (header.final && queued_bytes_ > kMaximumQueuedBytes) drop_images();
  lock.unlock();  // the woken thread wants it at once
  // With a part alone nobody can do anything yet.
  if (type != ImagePartFrame && payload.size > 0) arrived_.notify_one();
}

// The first image stays: the polling thread may have taken some of its parts.
void IPCEndPointImpl::drop_images() {
  const auto end_of_first = std::find_if(queue_.begin(), queue_.end(), std::mem_fn(&ReceivedMessage::is_final_part));
  if (end_of_first == queue_.end()) return;
  bool enough = false;  // changes only behind a final part
  // With images A, B and C of 30 MiB each, 90 are queued against a limit of 64: A stays, B goes,
  // and at its final part 60 remain, so C stays. Protocol messages in between are kept.
  const auto kept_end =
      std::remove_if(end_of_first + 1, queue_.end(), [&](const ReceivedMessage& message) ZELL_REQUIRES(mutex_) {
        if (enough || message.header.kind != ReceivedKind::kImagePart) return false;
        queued_bytes_ -= message.bytes.size();
        enough = message.header.final && queued_bytes_ <= kMaximumQueuedBytes;
        return true;
      });
  queue_.erase(kept_end, queue_.end());
}

MessageHeader IPCEndPointImpl::waitForMessage(std::chrono::steady_clock::time_point deadline) {
  MutexLock lock(mutex_);
  // Messages queued before the connection was lost are still handed out; an empty queue after a
  // timeout or a loss gives kNone.
  arrived_.wait_until(lock, deadline, [this]() ZELL_REQUIRES(mutex_) { return !queue_.empty() || isDisconnected(); });
  return queue_.empty() ? MessageHeader() : queue_.front().header;
}

void IPCEndPointImpl::disconnected() {
  // Without the lock the wake could fall between the waiter's check of isDisconnected() and its
  // sleep, and be lost.
  const MutexLock lock(mutex_);
  arrived_.notify_one();
}

void IPCEndPointImpl::receive(std::vector<uint8_t>& message) {
  const MutexLock lock(mutex_);
  if (queue_.empty()) return;
  message = std::move(queue_.front().bytes);
  queue_.pop_front();
  // The entry is gone by now, but its bytes, and so its size, are in message.
  queued_bytes_ -= message.size();
}

void IPCEndPointImpl::dropStaleMessages() {
  const int64_t now = SteadyNanoseconds();
  const MutexLock lock(mutex_);
  // The end of the queue when no protocol message is fresh. One that arrives after `now` was read
  // has a negative age and counts as fresh.
  const auto first_fresh = std::find_if(queue_.begin(), queue_.end(), [now](const ReceivedMessage& message) {
    return message.header.kind == ReceivedKind::kProtocol && now - message.receive_time < kStaleAge;
  });
  // Parts of an image that still arrives would be useless without those before them.
  if (first_fresh - queue_.begin() < 2 || !std::prev(first_fresh)->is_final_part()) return;
  std::for_each(queue_.begin(), first_fresh, [this](const ReceivedMessage& message) ZELL_REQUIRES(mutex_) {
    queued_bytes_ -= message.bytes.size();
  });
  queue_.erase(queue_.begin(), first_fresh);
}

}  // namespace zell::glue
