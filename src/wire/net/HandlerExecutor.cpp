/*
 * Hands queued frames one by one to the connection's deliver on a thread of its own. push adds
 * under the lock and wakes run; stop ends and joins the thread, after which start can make a new
 * one.
 */
#include "wire/net/HandlerExecutor.h"

#include "wire/net/Connection.h"

namespace vek::net {

namespace {
thread_local const Connection* served_connection = nullptr;
}

bool HandlerExecutor::isThreadOf(const Connection* connection) {
  return served_connection == connection;
}

void HandlerExecutor::start() {
  if (!thread_.joinable()) thread_ = std::jthread([this](std::stop_token stopped) { run(std::move(stopped)); });
}

void HandlerExecutor::push(PooledBuffer frame) {
  {
    const zell::MutexLock lock(mutex_);
    frames_.push_back(std::move(frame));
  }
  changed_.notify_one();
}

void HandlerExecutor::stop() {
  if (thread_.joinable()) {
    thread_.request_stop();
    thread_.join();
  }
  const zell::MutexLock lock(mutex_);
  frames_.clear();
}

void HandlerExecutor::run(std::stop_token stopped) {
  served_connection = &owner_;
  while (true) {
    PooledBuffer frame;
    {
      zell::MutexLock lock(mutex_);
      changed_.wait(lock, stopped, [this]() ZELL_REQUIRES(mutex_) { return !frames_.empty(); });
      // Checked before the queue is read, so frames still waiting are not delivered after a stop.
      if (stopped.stop_requested()) return;
      frame = std::move(frames_.front());
      frames_.pop_front();
    }
    try {
      owner_.deliver({frame.data(), frame.size});
    } catch (...) {
      // An exception that left the thread function would end the process.
      owner_.close();
    }
  }
}

}  // namespace vek::net
