/*
 * Opens the listening socket at construction, so its options can be set before listen() binds it.
 */
#include "wire/net/TCPAsioServer.h"

namespace vek::net {

TCPAsioServer::TCPAsioServer(std::shared_ptr<AsioContext> context, const asio::ip::tcp::endpoint& endpoint)
    : AsioServer(std::move(context)), endpoint_(endpoint) {
  acceptor_.open(endpoint_.protocol());
}

void TCPAsioServer::listen() {
  acceptor_.bind(endpoint_);
  acceptor_.listen();
}

}  // namespace vek::net
