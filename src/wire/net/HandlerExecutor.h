// A worker thread that delivers the frames of some message types.
#pragma once

#include <deque>
#include <stop_token>
#include <thread>

#include "foundation/threads/Mutex.h"
#include "wire/net/BufferPools.h"

namespace vek::net {

class Connection;

// Owned by its connection, which starts it at every connect and stops it at every disconnect. Frames are delivered one
// at a time in the order of push(). Start, stop and push are called on the I/O thread only.
class HandlerExecutor {
 public:
  explicit HandlerExecutor(Connection& owner) : owner_(owner) {}
  ~HandlerExecutor() { stop(); }

  void start();  // nothing happens when it already runs
  void push(PooledBuffer frame);
  // Returns when the frame being delivered is done; what is still queued belongs to the old connection and is dropped.
  void stop();

  // True on an executor thread of this connection. There, waiting for the I/O thread could be waiting for oneself.
  static bool isThreadOf(const Connection* connection);

 private:
  void run(std::stop_token stopped);

  Connection& owner_;
  zell::Mutex mutex_;
  zell::Condition changed_;
  std::deque<PooledBuffer> frames_ ZELL_GUARDED_BY(mutex_);
  std::jthread thread_;
};

}  // namespace vek::net
