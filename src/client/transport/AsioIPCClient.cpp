#include "client/transport/AsioIPCClient.h"

#include <asio/steady_timer.hpp>

#include "foundation/log/Logger.h"

namespace zell::glue {

using namespace std::chrono_literals;

// I/O thread only.
struct AsioIPCClient::Link {
  Link(vek::net::AsioContext& context, Target server, std::weak_ptr<IPCClient> owner)
      : target(std::move(server)),
        endpoint(std::make_shared<IPCEndPointImpl>(std::move(owner), target.connection)),
        pause(context.ioContext()) {}

  // Tries again after a pause, unless the link is closed meanwhile. Whole milliseconds let all transports wake the
  // thread together. A server that doesn't come within a second may be long in coming: an application that waits for it
  // all day shouldn't cost a noticeable part of a processor.
  static void retry(const std::shared_ptr<Link>& link) {
    const auto pause = ++link->failures <= 200 ? 5ms : 20ms;
    link->pause.expires_at(std::chrono::ceil<std::chrono::milliseconds>(std::chrono::steady_clock::now() + pause));
    link->pause.async_wait([weak = std::weak_ptr(link)](const std::error_code& cancelled) {
      const auto link = weak.lock();
      if (link && !cancelled) link->target.start();
    });
  }

  const Target target;
  const std::shared_ptr<IPCEndPointImpl> endpoint;
  asio::steady_timer pause;
  uint32_t failures = 0;
};

bool AsioIPCClient::connect() {
  if (connected_) return true;
  close();  // what a lost connection has received must not reach the session of the next one
  const auto fresh = std::make_shared<Link>(*context_, makeTarget(context_), weak_from_this());
  return context_->run([&] {
    link_ = fresh;
    link_->endpoint->observe();
    link_->target.connection->addConnectStatusListener(this);
    link_->target.start();
    return connected_ = link_->target.connection->isConnected();
  });
}

bool AsioIPCClient::close() {
  if (!link_) return false;
  context_->run([this] {
    const std::shared_ptr<Link> closing = std::move(link_);
    closing->endpoint->stop_observing();
    closing->target.connection->removeConnectStatusListener(this);
    closing->target.connection->close();
    closing->endpoint->disconnected();
    connected_ = established_ = false;
  });
  context_->run([] {});  // notifications queued before still reach this object
  return true;
}

void AsioIPCClient::onConnected(const std::shared_ptr<vek::net::Connection>& connection) {
  if (!link_) return;  // closed since
  established_ = true;
  try {
    if (callback_) callback_(link_->endpoint);
  } catch (const std::exception& error) {
    ZELL_LOG(zellc, error, "Closing a new connection, exception: {}", error.what());
    connection->close();
  }
}

void AsioIPCClient::onConnectFailed(const std::shared_ptr<vek::net::Connection>&) {
  if (link_) Link::retry(link_);
}

// A local connection reports a failed attempt here, too.
void AsioIPCClient::onDisconnected(const std::weak_ptr<vek::net::Connection>&) {
  if (!link_) return;
  if (established_) connected_ = false;
  established_ = false;
  link_->endpoint->disconnected();
}

}  // namespace zell::glue
