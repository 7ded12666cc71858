// The frames that wait to be written to one socket.
#pragma once

#include <sys/uio.h>

#include <deque>
#include <future>
#include <optional>
#include <vector>

#include "foundation/threads/Mutex.h"
#include "wire/net/BufferPools.h"

namespace vek::net {

struct OutgoingFrame {
  PooledBuffer bytes = {};  // the frame, or its header alone when the payload is borrowed
  DataView borrowed = {};   // payload of `owner`, or of a sender that waits for the outcome
  std::shared_ptr<const void> owner = {};
  bool reply = false;                              // counts in replyBytes()
  std::optional<std::promise<bool>> outcome = {};  // true once the whole frame is written

  size_t size() const { return bytes.size + borrowed.size; }
};

// Any thread adds frames; one at a time takes them out. Frames leave whole and in order. Closing the queue answers
// every waiting sender and refuses later frames.
class WriteQueue {
 public:
  enum class Added { kRefused, kFirst, kBehindOthers };
  Added push(OutgoingFrame frame);
  void close();
  bool isOpen() const;

  // For the one thread whose turn it is to write. The next bytes, at most `limit`: they stay in place until written()
  // or close().
  std::vector<iovec>& gather(size_t limit);
  void written(size_t bytes);

  size_t unsentBytes() const;
  size_t replyBytes() const;  // memory held by replies that the peer has not taken yet

 private:
  void drop_front(bool outcome) ZELL_REQUIRES(mutex_);

  std::vector<iovec> gathered_;  // used by the writing thread only
  mutable zell::Mutex mutex_;
  std::deque<OutgoingFrame> frames_ ZELL_GUARDED_BY(mutex_);
  size_t queued_bytes_ ZELL_GUARDED_BY(mutex_) = 0;  // of frames_
  size_t written_of_first_ ZELL_GUARDED_BY(mutex_) = 0;
  size_t reply_bytes_ ZELL_GUARDED_BY(mutex_) = 0;
  bool open_ ZELL_GUARDED_BY(mutex_) = true;
};

}  // namespace vek::net
