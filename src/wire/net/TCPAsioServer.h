// A server on a TCP port.
#pragma once

#include "wire/net/AsioServer.h"
#include "wire/net/TCPAsioConnection.h"

namespace vek::net {

// The port stays taken from the start until the server is destroyed, so a stopped server cannot start again.
class TCPAsioServer : public AsioServer<TCPAsioConnection> {
 public:
  // Opens the socket; std::system_error when that fails.
  TCPAsioServer(std::shared_ptr<AsioContext> context, const asio::ip::tcp::endpoint& endpoint);
  ~TCPAsioServer() override { shutDown(); }

  std::string getAddress() const override { return describe(endpoint_); }

  // For the options of the listening socket, before start().
  asio::ip::tcp::acceptor& acceptor() { return acceptor_; }

 private:
  void listen() override;
  void closeAcceptor() override { acceptor_.cancel(); }

  const asio::ip::tcp::endpoint endpoint_;
};

}  // namespace vek::net
