// The websocket client of the control channel. The websocket library stays inside the source file.
#pragma once

#include <chrono>
#include <memory>
#include <string>

#include "wire/control/SocketClient.h"

namespace zell {

// Connects to the address that the server's settings name, unless the constructor is told another. Two threads: one
// runs the connection, one repeats failed attempts. The destructor ends both and drops the connection without a
// closing handshake.
class WebsocketppClient : public SocketClient {
 public:
  explicit WebsocketppClient(const char* ip = nullptr, const char* port = nullptr);
  ~WebsocketppClient() override;

  void Connect() override;
  void Launch() override;
  void SetMessageHandler(MessageHandler handler) override;
  void SetBinaryMessageHandler(MessageHandler handler) override;
  bool IsConnected() const override;
  bool Send(const std::string& text) override;

  void SetRetryInterval(std::chrono::milliseconds interval);  // after a failed attempt; 1 s unless set
  void SetCheckInterval(std::chrono::milliseconds interval);  // while connected; 2 s unless set
  void SetAutoReconnect(bool reconnect);  // false: Launch's thread ends with the first open connection

  void Stop();

 private:
  struct Connection;
  std::unique_ptr<Connection> connection_;
};

}  // namespace zell
