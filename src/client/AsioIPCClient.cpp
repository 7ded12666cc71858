/*
 * Keeps one connection to the server going from an I/O context that it owns. connect builds the
 * Link once and starts an attempt; the status callbacks then record the outcome, and a failed
 * attempt is repeated after a short pause. close takes everything down, so that a later connect
 * begins with a new Link.
 */
#include "client/AsioIPCClient.h"

#include <asio/steady_timer.hpp>

#include "foundation/log/Logger.h"

namespace zell::glue {

using namespace std::chrono_literals;

struct AsioIPCClient::Link {
  Link(std::shared_ptr<vek::net::AsioContext> io, Target server, std::weak_ptr<IPCClient> owner)
      : context(std::move(io)),
        target(std::move(server)),
        endpoint(std::make_shared<IPCEndPointImpl>(std::move(owner), target.connection)),
        pause(context->ioContext()) {}

  // On the I/O thread: tries again after a pause, unless the client is closed meanwhile.
  static void retry(const std::shared_ptr<Link>& link) {
    if (link->closing) return;
    link->pause.expires_after(5ms);
    // The waiting timer holds only a weak pointer, since the Link owns the timer and would
    // otherwise keep itself alive. Cancelling may come too late for a handler that is already
    // queued, so closing is tested as well.
    link->pause.async_wait([weak = std::weak_ptr(link)](const std::error_code& cancelled) {
      const auto link = weak.lock();
      if (link && !link->closing && !cancelled) link->target.start();
    });
  }

  // The order of the members matters: endpoint is built from target, and pause must be destroyed
  // before the context it runs on.
  const std::shared_ptr<vek::net::AsioContext> context;
  const Target target;
  const std::shared_ptr<IPCEndPointImpl> endpoint;
  asio::steady_timer pause;
  bool closing = false;  // I/O thread only
};

bool AsioIPCClient::connect() {
  if (!link_) {
    const auto context = std::make_shared<vek::net::AsioContext>();
    link_ = std::make_shared<Link>(context, makeTarget(context), weak_from_this());
    link_->context->start();
    link_->endpoint->observe();
    link_->target.connection->addConnectStatusListener(this);
  }
  return link_->context->run([this] {
    link_->target.start();
    return connected_ = link_->target.connection->isConnected();
  });
}

bool AsioIPCClient::close() {
  if (!link_) return false;
  link_->context->run([this] {
    // Set first, so that a callback during the steps below starts no new attempt.
    link_->closing = true;
    link_->pause.cancel();
    link_->target.connection->close();
    link_->endpoint->stop_observing();
    link_->target.connection->removeConnectStatusListener(this);
  });
  // The callbacks use link_, so the context stops before the pointer is reset.
  link_->context->stop();
  link_.reset();
  connected_ = established_ = false;
  return true;
}

void AsioIPCClient::onConnected(const std::shared_ptr<vek::net::Connection>& connection) {
  if (link_->closing) return;
  established_ = true;
  try {
    if (callback_) callback_(link_->endpoint);
  } catch (const std::exception& error) {
    ZELL_LOG(zellc, error, "Closing a new connection, exception: {}", error.what());
    connection->close();
  }
}

void AsioIPCClient::onConnectFailed(const std::shared_ptr<vek::net::Connection>&) {
  Link::retry(link_);
}

// A local connection reports a failed attempt here, too.
void AsioIPCClient::onDisconnected(const std::weak_ptr<vek::net::Connection>&) {
  // A failed attempt leaves connected_ as connect set it; only the loss of an established
  // connection clears it.
  if (established_) connected_ = false;
  established_ = false;
  link_->endpoint->disconnected();
}

}  // namespace zell::glue
