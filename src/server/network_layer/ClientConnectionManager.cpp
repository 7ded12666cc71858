/*
 * Keeps a ClientConnection for each network connection, under an id that counts up from 1. The
 * listener callbacks fill clients_ and move a closed connection over to closed_, while
 * reapClosedConnections finishes and destroys what has gathered there. One mutex covers both
 * containers, but only for the lookup or the move, not for the work on a connection that is being
 * reaped.
 */
#include "server/network_layer/ClientConnectionManager.h"

#include <algorithm>

#include "foundation/log/Logger.h"
#include "foundation/system/Version.h"

namespace zell {

ClientConnectionManager::ClientConnectionManager(IClientLayer& client_layer, NetworkQueue& network_queue)
    : client_layer_(client_layer), network_queue_(network_queue) {
  ZELL_LOG(console, info, "ClientConnectionManager started ({}.{} - {})", software_version, build_number, build_id);
}

ClientConnectionManager::~ClientConnectionManager() {
  ZELL_LOG(console, debug, "Shutting down ServerListener");
  reapClosedConnections();
}

void ClientConnectionManager::onClientConnected(const std::shared_ptr<vek::net::Server>&,
                                                const std::shared_ptr<vek::net::Connection>& connection) {
  ZELL_LOG(server, debug, "ClientConnectionManager::onClientConnected {}", connection->getAddress());
  const MutexLock lock(mutex_);
  const uint32_t client_id = ++last_client_id_;
  // After four billion clients an id may still be in use; then this connection stays without an answer.
  if (clients_.contains(client_id)) return;
  clients_[client_id] = std::make_unique<ClientConnection>(client_id, connection, network_queue_, client_layer_);
}

void ClientConnectionManager::onClientDisconnected(const std::weak_ptr<vek::net::Server>&,
                                                   const std::shared_ptr<vek::net::Connection>& connection) {
  ZELL_LOG(server, debug, "ClientConnectionManager::onClientDisconnected");
  const MutexLock lock(mutex_);
  // The map is ordered by id and the callback brings only the connection, so every entry may have
  // to be looked at.
  const auto client = std::find_if(clients_.begin(), clients_.end(),
                                   [&](const auto& entry) { return entry.second->connection() == connection; });
  if (client == clients_.end()) {
    ZELL_LOG(server, warning, "We've lost a connection but could not identify which client it was!");
    return;
  }
  client->second->stopReceiving();  // here, so that the network layer's thread needn't wait for this one
  // Ownership has to move out before the erase, which would otherwise destroy the connection right
  // here, under the mutex.
  closed_.push_back(std::move(client->second));
  clients_.erase(client);
}

ClientConnection* ClientConnectionManager::getConnection(uint32_t client_id) {
  const MutexLock lock(mutex_);
  const auto client = clients_.find(client_id);
  return client != clients_.end() ? client->second.get() : nullptr;
}

void ClientConnectionManager::reapClosedConnections() {
  std::vector<std::unique_ptr<ClientConnection>> closed;
  {
    const MutexLock lock(mutex_);
    // The swap empties closed_ in one short step, so the loop below runs unlocked. A connection
    // that closes meanwhile waits for the next call.
    closed.swap(closed_);
  }
  for (auto& client : closed) {
    // What the client asked for before it closed is still handled. The reset then destroys this
    // connection before the next one gets its turn.
    client->handleRemainingMessages();
    client.reset();
  }
}

}  // namespace zell
