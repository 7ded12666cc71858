// The transport over the server's Unix-domain socket.
#pragma once

#include <string>

#include "client/transport/AsioIPCClient.h"
#include "wire/net/LocalAsioConnection.h"

namespace zell::glue {

// connect() throws std::system_error for a name of more than 107 bytes.
class LocalIPCClient : public AsioIPCClient {
 public:
  LocalIPCClient(std::shared_ptr<vek::net::AsioContext> context, std::string pipe_name)
      : AsioIPCClient(std::move(context)), pipe_name_(std::move(pipe_name)) {}

 private:
  Target makeTarget(const std::shared_ptr<vek::net::AsioContext>& context) override {
    const auto connection = std::make_shared<vek::net::LocalAsioConnection>(context);
    return {connection, [socket = connection.get(), name = pipe_name_] { socket->connect(name); }};
  }

  const std::string pipe_name_;
};

}  // namespace zell::glue
