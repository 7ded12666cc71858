#pragma once

#include <cstdint>
#include <memory>
#include <string>

// The websocket library's plainest server: it sends back what it gets, and to all peers what it is told to.
class WebsocketEcho {
 public:
  explicit WebsocketEcho(uint16_t port);
  ~WebsocketEcho();

  void send_to_all(const std::string& frame);

 private:
  struct Server;
  std::unique_ptr<Server> server_;
};
