#pragma once

#include <functional>
#include <string>

namespace zell {

// One connection to the server's control websocket. The callbacks get the payload of a frame, on the client's own
// thread; they are set before Launch.
class SocketClient {
 public:
  using MessageHandler = std::function<void(const std::string&)>;

  virtual ~SocketClient() = default;
  virtual void Connect() = 0;  // starts one attempt unless one is under way
  virtual void Launch() = 0;   // keeps connecting on a thread of its own; called once
  virtual void SetMessageHandler(MessageHandler handler) = 0;
  virtual void SetBinaryMessageHandler(MessageHandler handler) = 0;
  virtual bool IsConnected() const = 0;
  virtual bool Send(const std::string& text) = 0;  // false when the connection is not open
};

}  // namespace zell
