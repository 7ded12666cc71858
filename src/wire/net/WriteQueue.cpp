/*
 * Holds frames between the threads that push them and the one that writes. The writer calls
 * gather() for pieces that point into the queued frames, sends what it can and reports the count
 * to written(), which removes finished frames and answers their senders.
 */
#include "wire/net/WriteQueue.h"

#include <algorithm>

namespace vek::net {

namespace {
constexpr size_t kPiecesPerWrite = 64;
}

WriteQueue::Added WriteQueue::push(OutgoingFrame frame) {
  const zell::MutexLock lock(mutex_);
  if (!open_) return Added::kRefused;
  if (frame.reply) reply_bytes_ += frame.bytes.capacity();
  queued_bytes_ += frame.size();
  frames_.push_back(std::move(frame));
  // A partly written frame stays in the queue, so kFirst means that nothing else is waiting or
  // half sent.
  return frames_.size() == 1 ? Added::kFirst : Added::kBehindOthers;
}

void WriteQueue::close() {
  const zell::MutexLock lock(mutex_);
  open_ = false;
  while (!frames_.empty()) drop_front(false);
  written_of_first_ = 0;
}

std::vector<iovec>& WriteQueue::gather(size_t limit) {
  const zell::MutexLock lock(mutex_);
  gathered_.clear();
  size_t skip = written_of_first_;
  // With 10 bytes already written, a 4-byte header, a 100-byte payload and a limit of 50, the
  // header is skipped and 50 bytes are taken from payload offset 6.
  const auto add = [&](const uint8_t* data, size_t size) {
    const size_t skipped = std::min(skip, size);
    skip -= skipped;
    const size_t taken = std::min(size - skipped, limit);
    limit -= taken;
    if (taken > 0) gathered_.push_back({const_cast<uint8_t*>(data + skipped), taken});
  };
  for (const OutgoingFrame& frame : frames_) {
    if (limit == 0 || gathered_.size() + 2 > kPiecesPerWrite) break;
    add(frame.bytes.data(), frame.bytes.size);
    add(frame.borrowed.data, frame.borrowed.size);
  }
  return gathered_;
}

void WriteQueue::written(size_t bytes) {
  const zell::MutexLock lock(mutex_);
  // With frames of 10 and 20 bytes, 25 written bytes finish the first and leave 15 counted for the
  // second.
  written_of_first_ += bytes;
  while (!frames_.empty()) {
    const size_t size = frames_.front().size();
    if (written_of_first_ < size) return;
    written_of_first_ -= size;
    drop_front(true);
  }
}

void WriteQueue::drop_front(bool outcome) {
  OutgoingFrame& frame = frames_.front();
  if (frame.reply) reply_bytes_ -= frame.bytes.capacity();
  queued_bytes_ -= frame.size();
  // The promise is moved out before pop_front() destroys the frame. It is answered last, because
  // the sender may then free the borrowed payload.
  std::optional<std::promise<bool>> sender = std::move(frame.outcome);
  frames_.pop_front();
  if (sender) sender->set_value(outcome);
}

size_t WriteQueue::unsentBytes() const {
  const zell::MutexLock lock(mutex_);
  return queued_bytes_ - written_of_first_;
}

bool WriteQueue::isOpen() const {
  const zell::MutexLock lock(mutex_);
  return open_;
}

size_t WriteQueue::replyBytes() const {
  const zell::MutexLock lock(mutex_);
  return reply_bytes_;
}

}  // namespace vek::net
