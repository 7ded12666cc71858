/*
 * Gives a TCP connection the printable address of its peer and turns host names into endpoints.
 * socketConnected() stores the address under address_mutex_, and getAddress() reads it under the
 * same lock.
 */
#include "wire/net/TCPAsioConnection.h"

#include <cstring>

namespace vek::net {

namespace {

constexpr char kUnconnected[] = "tcp:unconnected";

std::string peer_address(const asio::generic::stream_protocol::socket& socket) {
  std::error_code error;
  const auto peer = socket.remote_endpoint(error);
  asio::ip::tcp::endpoint endpoint;
  // The generic endpoint may be larger than a TCP one, so its size is checked before the bytes are
  // copied. A socket without a peer ends here too.
  if (error || peer.size() > endpoint.capacity()) return kUnconnected;
  std::memcpy(endpoint.data(), peer.data(), peer.size());
  return describe(endpoint);
}

}  // namespace

TCPAsioConnection::TCPAsioConnection(std::shared_ptr<AsioContext> context, Protocol::socket open_socket)
    : AsioConnection(std::move(context)) {
  takeSocket(std::move(open_socket));
}

void TCPAsioConnection::socketConnected(Socket& socket) {
  std::error_code ignored;  // without the option small frames are slower, nothing else
  socket.set_option(Protocol::no_delay(true), ignored);
  std::string address = peer_address(socket);
  const zell::MutexLock lock(address_mutex_);
  address_ = std::move(address);
}

std::string TCPAsioConnection::getAddress() const {
  const zell::MutexLock lock(address_mutex_);
  // address_ keeps the latest peer even after the connection has ended, so the state decides
  // whether it is shown.
  return isEstablished() ? address_ : kUnconnected;
}

std::string describe(const asio::ip::tcp::endpoint& endpoint) {
  return "tcp:" + endpoint.address().to_string() + ":" + std::to_string(endpoint.port());
}

std::optional<asio::ip::tcp::endpoint> resolveEndpoint(const std::shared_ptr<AsioContext>& context,
                                                       const std::string& host, uint16_t port) {
  using asio::ip::tcp;
  std::error_code no_address;
  // A host such as localhost does not parse here and goes on to the resolver, which blocks until
  // it has an answer. Of several results the first is taken.
  const auto address = asio::ip::make_address_v4(host, no_address);
  if (!no_address) return tcp::endpoint(address, port);
  tcp::resolver resolver(context->ioContext());
  const auto found = resolver.resolve(host, std::to_string(port), tcp::resolver::address_configured);
  if (found.empty()) return std::nullopt;
  return found.begin()->endpoint();
}

}  // namespace vek::net
