// A server on a Unix-domain socket.
#pragma once

#include <string>

#include "wire/net/AsioServer.h"
#include "wire/net/LocalAsioConnection.h"

namespace vek::net {

// The socket file exists while the server runs. It may be started again after a stop.
class LocalAsioServer : public AsioServer<LocalAsioConnection> {
 public:
  // A path of more than 107 bytes throws std::system_error. World access lets every user of the machine connect.
  LocalAsioServer(std::shared_ptr<AsioContext> context, std::string path, bool world_access);
  ~LocalAsioServer() override { shutDown(); }

  std::string getAddress() const override { return "local"; }

 private:
  void listen() override;
  void closeAcceptor() override;
  void remove_stale_file() const;

  const std::string path_;
  const bool world_access_;
  const asio::local::stream_protocol::endpoint endpoint_;
};

}  // namespace vek::net
