/*
 * Keeps a server's connections, listeners and running flag on its I/O thread. A new connection is
 * stored first, introduced to the listeners in a queued task, and hooked to listener_ after that.
 * Its end comes back through onDisconnected(), which drops it and queues the farewell. The queued
 * tasks carry the listener list as it stood when they were posted.
 */
#include "wire/net/Server.h"

#include <exception>

#include "wire/net/Connection.h"

namespace vek::net {

bool Server::addListener(ServerListener* listener) {
  bool added = false;
  runOnIoThread([&] { added = listeners_.add(listener); });
  return added;
}

bool Server::removeListener(ServerListener* listener) {
  bool removed = false;
  runOnIoThread([&] { removed = listeners_.remove(listener); });
  // Notifications queued before the removal still reach the listener: let them pass before it may be destroyed.
  runOnIoThread([] {});
  return removed;
}

void Server::start() {
  runOnIoThread([this] {
    // When doStart() throws, running_ stays false, so a later start() calls it again.
    if (running_) return;
    doStart();
    running_ = true;
  });
}

void Server::stop() {
  runOnIoThread([this] {
    if (!running_) return;
    running_ = false;
    std::exception_ptr failure;
    try {
      doStop();
    } catch (...) {
      failure = std::current_exception();
    }
    // A copy, because a closing connection may call onDisconnected(), which erases from
    // connections_ and would upset a walk over it. An exception from doStop() waits in failure
    // until the connections are closed.
    const std::vector open(connections_.rbegin(), connections_.rend());
    for (const auto& connection : open) connection->close();
    connections_.clear();
    if (failure) std::rethrow_exception(failure);
  });
}

void Server::onConnected(const std::shared_ptr<Connection>& connection) {
  connections_.push_back(connection);
  post([self = shared_from_this(), connection, listeners = listeners_.all()] {
    self->introduce(connection, listeners);
  });
}

void Server::introduce(const std::shared_ptr<Connection>& connection, const std::vector<ServerListener*>& listeners) {
  const bool welcome =
      tellAll(listeners, [&](ServerListener& listener) { listener.onClientConnected(shared_from_this(), connection); });
  if (!welcome) connection->close();
  if (connection->isConnected()) {
    connection->setServerListener(&listener_);
    connection->handleConnected();
  } else {
    onDisconnected(connection);  // nobody has heard of its end yet
  }
}

void Server::Listener::onDisconnected(const std::weak_ptr<Connection>& connection) {
  if (const auto ended = connection.lock()) server_.onDisconnected(ended);
}

void Server::onDisconnected(const std::shared_ptr<Connection>& connection) {
  std::erase(connections_, connection);
  // The task holds the server weakly: if the server is gone by then, listeners get an expired
  // pointer.
  post([self = weak_from_this(), connection, listeners = listeners_.all()] {
    tellAll(listeners, [&](ServerListener& listener) { listener.onClientDisconnected(self, connection); });
  });
}

}  // namespace vek::net
