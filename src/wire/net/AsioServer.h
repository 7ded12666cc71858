// What TCP and Unix-domain servers have in common.
#pragma once

#include <asio/post.hpp>
#include <asio/steady_timer.hpp>
#include <cerrno>

#include "wire/net/AsioContext.h"
#include "wire/net/Server.h"

namespace vek::net {

// Accepts one client after the other on the context's I/O thread and makes each a ConnectionT on the same context.
template <class ConnectionT>
class AsioServer : public Server {
 protected:
  using Protocol = typename ConnectionT::Protocol;
  using Acceptor = typename Protocol::acceptor;

  explicit AsioServer(std::shared_ptr<AsioContext> context)
      : context_(std::move(context)), acceptor_(context_->ioContext()), pause_(context_->ioContext()) {}

  virtual void listen() = 0;
  virtual void closeAcceptor() = 0;  // ends the pending accept
  void shutDown();                   // for the destructor of each server

  void doStart() final;
  void doStop() final;
  void post(std::function<void()> task) final { asio::post(context_->ioContext(), std::move(task)); }
  void runOnIoThread(const std::function<void()>& task) final {
    context_->run([&] { task(); });
  }

  const std::shared_ptr<AsioContext> context_;
  Acceptor acceptor_;

 private:
  void acceptLoop();
  void handleAccept(const std::error_code& error, typename Protocol::socket socket);
  void accept_after_pause();
  // The step, for a completion: nothing happens once the server is gone or stopped, also when it was started again.
  template <class Step>
  auto while_running(Step step);

  asio::steady_timer pause_;
  unsigned run_ = 0;  // counts the starts and stops
};

template <class ConnectionT>
void AsioServer<ConnectionT>::doStart() {
  listen();
  ++run_;
  acceptLoop();
}

template <class ConnectionT>
void AsioServer<ConnectionT>::doStop() {
  ++run_;
  pause_.cancel();
  closeAcceptor();
}

template <class ConnectionT>
void AsioServer<ConnectionT>::shutDown() {
  runOnIoThread([this] {
    try {
      stop();
    } catch (const std::exception&) {
      // Nobody is left to be told.
    }
    std::error_code ignored;
    acceptor_.close(ignored);
  });
}

template <class ConnectionT>
template <class Step>
auto AsioServer<ConnectionT>::while_running(Step step) {
  return [self = weak_from_this(), run = run_, step](const std::error_code& error, auto&&... rest) {
    const auto server = std::static_pointer_cast<AsioServer>(self.lock());
    if (server && server->run_ == run) step(*server, error, std::forward<decltype(rest)>(rest)...);
  };
}

template <class ConnectionT>
void AsioServer<ConnectionT>::acceptLoop() {
  acceptor_.async_accept(while_running([](AsioServer& server, const std::error_code& error, auto socket) {
    server.handleAccept(error, std::move(socket));
  }));
}

template <class ConnectionT>
void AsioServer<ConnectionT>::handleAccept(const std::error_code& error, typename Protocol::socket socket) {
  try {
    if (!error) onConnected(std::make_shared<ConnectionT>(context_, std::move(socket)));
  } catch (const std::exception&) {
    // This client is lost; the next one need not be.
  }
  if (const int number = error.value(); number == EMFILE || number == ENFILE || number == ENOBUFS || number == ENOMEM) {
    accept_after_pause();
  } else {
    acceptLoop();
  }
}

// The client that could not be accepted still waits, so that the next try would fail at once.
template <class ConnectionT>
void AsioServer<ConnectionT>::accept_after_pause() {
  pause_.expires_after(std::chrono::milliseconds(100));
  pause_.async_wait(while_running([](AsioServer& server, const std::error_code&) { server.acceptLoop(); }));
}

}  // namespace vek::net
