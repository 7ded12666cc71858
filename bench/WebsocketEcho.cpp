/*
 * Runs a websocket server on a loopback port with one background thread. The constructor sets it
 * up and starts the thread; the open handler records each peer under the mutex, and the message
 * handler sends a payload back with its own opcode. send_to_all walks the same list of peers from
 * the caller's thread. The destructor stops the endpoint first, since the thread it then joins
 * runs until that.
 */
#include "bench/WebsocketEcho.h"

#include <mutex>
#include <thread>
#include <vector>
#include <websocketpp/config/asio_no_tls.hpp>
#include <websocketpp/server.hpp>

struct WebsocketEcho::Server {
  using Endpoint = websocketpp::server<websocketpp::config::asio>;
  Endpoint endpoint;
  std::mutex mutex;
  std::vector<websocketpp::connection_hdl> peers;
  std::thread thread;
};

WebsocketEcho::WebsocketEcho(uint16_t port) : server_(new Server) {
  Server::Endpoint& endpoint = server_->endpoint;
  endpoint.clear_access_channels(websocketpp::log::alevel::all);
  endpoint.clear_error_channels(websocketpp::log::elevel::all);
  endpoint.init_asio();
  endpoint.set_reuse_addr(true);
  endpoint.set_open_handler([this, &endpoint](websocketpp::connection_hdl peer) {
    endpoint.get_con_from_hdl(peer)->get_raw_socket().set_option(asio::ip::tcp::no_delay(true));
    const std::lock_guard<std::mutex> lock(server_->mutex);
    server_->peers.push_back(peer);
  });
  endpoint.set_message_handler([&endpoint](websocketpp::connection_hdl peer, Server::Endpoint::message_ptr message) {
    endpoint.send(peer, message->get_payload(), message->get_opcode());
  });
  endpoint.listen("127.0.0.1", std::to_string(port));
  endpoint.start_accept();
  server_->thread = std::thread([&endpoint] { endpoint.run(); });
}

WebsocketEcho::~WebsocketEcho() {
  server_->endpoint.stop();
  server_->thread.join();
}

void WebsocketEcho::send_to_all(const std::string& frame) {
  // The open handler appends on the server's thread, so without the lock the list could move
  // during the loop.
  const std::lock_guard<std::mutex> lock(server_->mutex);
  for (const auto& peer : server_->peers) server_->endpoint.send(peer, frame, websocketpp::frame::opcode::binary);
}
