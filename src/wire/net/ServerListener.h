// The callback for the clients of a server.
#pragma once

#include <memory>

namespace vek::net {

class Connection;
class Server;

// Called on the server's I/O thread.
class ServerListener {
 public:
  virtual ~ServerListener() = default;
  // Comes before anything is read: observers added here miss no message. An exception closes the connection.
  virtual void onClientConnected(const std::shared_ptr<Server>& /*server*/,
                                 const std::shared_ptr<Connection>& /*connection*/) {}
  virtual void onClientDisconnected(const std::weak_ptr<Server>& /*server*/,
                                    const std::shared_ptr<Connection>& /*connection*/) {}
};

}  // namespace vek::net
