// All connected applications, by their client id.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "server/network_layer/ClientConnection.h"
#include "wire/net/ServerListener.h"

namespace zell {

// Connections come and go on the I/O thread. They are used and destroyed on the network layer's thread alone, so a
// pointer to one stays valid there until the next reapClosedConnections.
class ClientConnectionManager : public vek::net::ServerListener {
 public:
  ClientConnectionManager(IClientLayer& client_layer, NetworkQueue& network_queue);
  ~ClientConnectionManager() override;

  void onClientConnected(const std::shared_ptr<vek::net::Server>& server,
                         const std::shared_ptr<vek::net::Connection>& connection) override;
  void onClientDisconnected(const std::weak_ptr<vek::net::Server>& server,
                            const std::shared_ptr<vek::net::Connection>& connection) override;

  ClientConnection* getConnection(uint32_t client_id) ZELL_EXCLUDES(mutex_);  // null for one that has gone
  void reapClosedConnections() ZELL_EXCLUDES(mutex_);

 private:
  IClientLayer& client_layer_;
  NetworkQueue& network_queue_;

  // Never held while a client connection is destroyed, which waits for the I/O thread.
  Mutex mutex_;
  uint32_t last_client_id_ ZELL_GUARDED_BY(mutex_) = 0;
  std::unordered_map<uint32_t, std::unique_ptr<ClientConnection>> clients_ ZELL_GUARDED_BY(mutex_);
  std::vector<std::unique_ptr<ClientConnection>> closed_ ZELL_GUARDED_BY(mutex_);  // in the order in which they closed
};

}  // namespace zell
