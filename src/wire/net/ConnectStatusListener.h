// The callback for the fate of a connection.
#pragma once

#include <memory>

namespace vek::net {

class Connection;

// Called on the connection's I/O thread, after the event. Exceptions are dropped.
class ConnectStatusListener {
 public:
  virtual void onConnected(const std::shared_ptr<Connection>& /*connection*/) {}
  virtual void onConnectFailed(const std::shared_ptr<Connection>& /*connection*/) {}
  virtual void onDisconnected(const std::weak_ptr<Connection>& /*connection*/) {}

 protected:
  ~ConnectStatusListener() = default;
};

}  // namespace vek::net
