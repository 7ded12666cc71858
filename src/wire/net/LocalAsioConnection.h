// A connection over a Unix-domain socket.
#pragma once

#include <asio/local/stream_protocol.hpp>

#include "wire/net/AsioConnection.h"

namespace vek::net {

// A failed connect is told as onDisconnected, then onConnectFailed.
class LocalAsioConnection : public AsioConnection {
 public:
  using Protocol = asio::local::stream_protocol;

  explicit LocalAsioConnection(std::shared_ptr<AsioContext> context) : AsioConnection(std::move(context)) {}
  LocalAsioConnection(std::shared_ptr<AsioContext> context, Protocol::socket open_socket)
      : AsioConnection(std::move(context)) {
    takeSocket(std::move(open_socket));
  }

  // Starts a connect; false when the connection is open already. A path of more than 107 bytes throws
  // std::system_error.
  bool connect(const std::string& path) { return connectTo(Protocol::endpoint(path)); }
  bool connectBlocking(const std::string& path) { return connectToBlocking(Protocol::endpoint(path)); }

  std::string getAddress() const override { return "local"; }
  const char* getTransportName() const override { return "local"; }
  int nativeHandle() { return descriptor(); }

 private:
  bool tellsDisconnectBeforeConnectFailed() const override { return true; }
};

}  // namespace vek::net
