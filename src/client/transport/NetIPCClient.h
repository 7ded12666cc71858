// The transport over one TCP port.
#pragma once

#include <optional>
#include <string>

#include "client/transport/AsioIPCClient.h"
#include "wire/net/TCPAsioConnection.h"

namespace zell::glue {

// connect() looks the host up until that has succeeded once; it throws std::system_error when it can't be found.
class NetIPCClient : public AsioIPCClient {
 public:
  NetIPCClient(std::shared_ptr<vek::net::AsioContext> context, std::string host, uint16_t port)
      : AsioIPCClient(std::move(context)), host_(std::move(host)), port_(port) {}

 private:
  Target makeTarget(const std::shared_ptr<vek::net::AsioContext>& context) override;

  const std::string host_;
  const uint16_t port_;
  std::optional<asio::ip::tcp::endpoint> server_;
};

}  // namespace zell::glue
