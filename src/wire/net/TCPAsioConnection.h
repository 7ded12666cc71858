// A connection over TCP.
#pragma once

#include <asio/ip/tcp.hpp>
#include <optional>

#include "wire/net/AsioConnection.h"

namespace vek::net {

class TCPAsioConnection : public AsioConnection {
 public:
  using Protocol = asio::ip::tcp;

  explicit TCPAsioConnection(std::shared_ptr<AsioContext> context) : AsioConnection(std::move(context)) {}
  TCPAsioConnection(std::shared_ptr<AsioContext> context, Protocol::socket open_socket);

  // Starts a connect; false when the connection is open already. Status listeners hear the outcome.
  bool connect(const Protocol::endpoint& endpoint) { return connectTo(endpoint); }
  bool connectBlocking(const Protocol::endpoint& endpoint) { return connectToBlocking(endpoint); }

  std::string getAddress() const override;  // "tcp:ADDRESS:PORT" of the peer, or "tcp:unconnected"
  const char* getTransportName() const override { return "tcp"; }

 private:
  void socketConnected(Socket& socket) override;

  mutable zell::Mutex address_mutex_;
  std::string address_ ZELL_GUARDED_BY(address_mutex_);  // of the latest peer
};

std::string describe(const asio::ip::tcp::endpoint& endpoint);  // "tcp:ADDRESS:PORT"

// A dotted IPv4 address is taken as it is; any other host is looked up on the calling thread. Empty when the name has
// no address; throws std::system_error when the lookup fails.
std::optional<asio::ip::tcp::endpoint> resolveEndpoint(const std::shared_ptr<AsioContext>& context,
                                                       const std::string& host, uint16_t port);

}  // namespace vek::net
