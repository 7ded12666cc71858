#include "wire/net/AsioContext.h"

#include <asio/executor_work_guard.hpp>
#include <asio/post.hpp>

#include "foundation/threads/Mutex.h"
#include "wire/net/Connection.h"

namespace vek::net {

// Whoever runs the io_context holds `turn` for that time. `control` orders a stop after or before the restart that
// every run begins with: a stop is never undone by it.
struct AsioContext::Loop {
  asio::io_context io{1};  // one thread at a time
  asio::executor_work_guard<asio::io_context::executor_type> work{io.get_executor()};
  zell::Mutex turn;
  zell::Mutex control;
  std::jthread thread ZELL_GUARDED_BY(control);

  void run(const std::stop_token& ended) ZELL_EXCLUDES(turn, control) {
    const zell::MutexLock my_turn(turn);
    while (true) {
      {
        const zell::MutexLock lock(control);
        if (ended.stop_requested()) return;
        io.restart();
      }
      try {
        io.run();
      } catch (...) {
        // An exception that left a handler must not end the thread that all connections depend on.
      }
    }
  }

  bool run_one() ZELL_REQUIRES(turn) ZELL_EXCLUDES(control) {
    {
      const zell::MutexLock lock(control);
      io.restart();
    }
    try {
      return io.poll_one() > 0;
    } catch (...) {
      return true;
    }
  }
};

AsioContext::AsioContext() : loop_(std::make_shared<Loop>()) {}

AsioContext::~AsioContext() {
  end_thread();
}

bool AsioContext::start() {
  const zell::MutexLock lock(loop_->control);
  if (loop_->thread.joinable()) return false;
  loop_->thread = std::jthread([loop = loop_](const std::stop_token& ended) { loop->run(ended); });
  return true;
}

bool AsioContext::end_thread() {
  std::jthread ending;
  {
    const zell::MutexLock lock(loop_->control);
    if (!loop_->thread.joinable()) return false;
    ending = std::move(loop_->thread);
    ending.request_stop();
    loop_->io.stop();
  }
  if (isIoThread()) {
    ending.detach();
    return false;
  }
  ending.join();
  return true;
}

void AsioContext::stop() {
  using namespace std::chrono_literals;
  if (!end_thread()) return;
  while (!loop_->turn.try_lock()) {
    // A thread started meanwhile runs what is ready; a caller that waits runs one handler and lets go.
    if (threadId() != std::thread::id()) return;
    std::this_thread::sleep_for(1ms);
  }
  const zell::MutexLock turn(loop_->turn, std::adopt_lock);
  stopping_ = true;
  post([this] { close_connections(); });
  // A server that still accepts could keep this going for ever.
  const auto deadline = std::chrono::steady_clock::now() + 1s;
  for (int handlers = 0; handlers < 1000 || std::chrono::steady_clock::now() < deadline; ++handlers) {
    if (!loop_->run_one()) break;
  }
  stopping_ = false;
}

void AsioContext::close_connections() {
  for (const auto& open : std::set(open_connections_)) {
    if (const auto connection = open.lock()) connection->close();
  }
}

asio::io_context& AsioContext::ioContext() {
  return loop_->io;
}

std::thread::id AsioContext::threadId() const {
  const zell::MutexLock lock(loop_->control);
  return loop_->thread.get_id();
}

bool AsioContext::isIoThread() const {
  return loop_->io.get_executor().running_in_this_thread();
}

void AsioContext::post(std::function<void()> task) {
  asio::post(loop_->io, std::move(task));
}

bool AsioContext::run_one_if_idle() {
  {
    const zell::MutexLock lock(loop_->control);
    if (loop_->thread.joinable()) return false;
  }
  if (!loop_->turn.try_lock()) return false;
  const zell::MutexLock turn(loop_->turn, std::adopt_lock);
  return loop_->run_one();
}

}  // namespace vek::net
