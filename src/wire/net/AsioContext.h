// The I/O thread that servers and connections share.
#pragma once

#include <asio/io_context.hpp>
#include <atomic>
#include <chrono>
#include <functional>
#include <future>
#include <memory>
#include <set>
#include <thread>

namespace vek::net {

class Connection;

// Owns one io_context and the one thread that runs it; shared by a server and all its connections, or by the
// connections of a client. Their sockets are opened, read and closed there, and their observers and listeners change
// and run there, so little of it needs a lock.
//
// Work is never stuck for want of the thread: a caller that waits while no thread runs the context runs what is ready
// itself. Then that caller is "the I/O thread" for as long as the handler takes.
class AsioContext {
 public:
  AsioContext();
  ~AsioContext();
  AsioContext(const AsioContext&) = delete;
  AsioContext& operator=(const AsioContext&) = delete;

  bool start();  // false when the thread already runs
  // Ends the thread, closes the connections that are still open and runs the handlers that are ready, so that none
  // keeps a connection alive. The context may be started again. On the I/O thread itself only the thread ends, and not
  // before the present handler has returned.
  void stop();
  bool isStopping() const { return stopping_; }  // no connect is started then

  asio::io_context& ioContext();
  std::thread::id threadId() const;  // of no thread while stopped
  bool isIoThread() const;

  // Runs the task on the I/O thread, at once when called there, and returns or throws what it does.
  template <class Task>
  auto run(Task task) -> decltype(task());

  // Waits for a result that the I/O thread brings about; false when the deadline came first. Not on the I/O thread.
  template <class Future>
  bool wait(const Future& result,
            std::chrono::steady_clock::time_point deadline = std::chrono::steady_clock::time_point::max());

  // On the I/O thread: the connections that stop() has to close.
  void connectionOpened(const std::weak_ptr<Connection>& connection) { open_connections_.insert(connection); }
  void connectionClosed(const std::weak_ptr<Connection>& connection) { open_connections_.erase(connection); }

 private:
  struct Loop;

  void post(std::function<void()> task);
  bool run_one_if_idle();  // runs a ready handler, unless a thread runs the context
  bool end_thread();       // false when there was none to wait for
  void close_connections();

  const std::shared_ptr<Loop> loop_;  // its thread has a share: it may outlive the context
  std::atomic<bool> stopping_{false};
  std::set<std::weak_ptr<Connection>, std::owner_less<>> open_connections_;  // I/O thread only
};

template <class Task>
auto AsioContext::run(Task task) -> decltype(task()) {
  if (isIoThread()) return task();
  std::future<decltype(task())> result;
  const auto done = std::make_shared<std::promise<void>>();
  const auto ran = done->get_future();
  post([&, done] {
    {
      std::packaged_task<decltype(task())()> work(std::ref(task));
      result = work.get_future();
      work();
    }  // from here on the result, or its exception, is the caller's alone
    done->set_value();
  });
  wait(ran);
  return result.get();
}

template <class Future>
bool AsioContext::wait(const Future& result, std::chrono::steady_clock::time_point deadline) {
  using namespace std::chrono_literals;
  while (result.wait_for(0s) != std::future_status::ready) {
    const auto now = std::chrono::steady_clock::now();
    if (now >= deadline) return false;
    // The pause bounds how long it takes to notice that the thread has ended.
    if (!run_one_if_idle()) result.wait_until(std::min(deadline, now + 10ms));
  }
  return true;
}

}  // namespace vek::net
