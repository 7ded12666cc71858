/*
 * Resolves the host once, keeps the endpoint in server_ for later connections, and pairs each new
 * TCP connection with the call that connects it.
 */
#include "client/transport/NetIPCClient.h"

namespace zell::glue {

AsioIPCClient::Target NetIPCClient::makeTarget(const std::shared_ptr<vek::net::AsioContext>& context) {
  if (!server_) server_ = vek::net::resolveEndpoint(context, host_, port_);
  if (!server_) throw std::system_error(asio::error::host_not_found, "resolve");
  const auto connection = std::make_shared<vek::net::TCPAsioConnection>(context);
  // The lambda holds a bare pointer, so the connection returned beside it must live until the
  // call.
  return {connection, [socket = connection.get(), server = *server_] { socket->connect(server); }};
}

}  // namespace zell::glue
