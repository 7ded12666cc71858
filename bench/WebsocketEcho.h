#pragma once

#include <cstdint>
#include <memory>

// The websocket library's plainest server: it sends back what it gets.
class WebsocketEcho {
 public:
  explicit WebsocketEcho(uint16_t port);
  ~WebsocketEcho();

 private:
  struct Server;
  std::unique_ptr<Server> server_;
};
