#pragma once

#include <functional>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "server/control_server/MessageHandlers.h"

// Turns every received text into its one reply. It knows nothing of sockets; what a subscription means is told by the
// caller. Handlers run without the lock, so they may register and unregister others.
class ControlDispatcher {
 public:
  enum class Stream { Images, FrameMetrics };

  void Register(std::shared_ptr<IMessageHandler> handler);
  void Register(std::shared_ptr<IRawMessageHandler> handler);
  void Unregister(const std::shared_ptr<IMessageHandler>& handler);
  void Unregister(const std::shared_ptr<IRawMessageHandler>& handler);

  std::string Reply(const std::string& text, const std::function<void(Stream)>& subscribe);

 private:
  std::optional<std::string> raw_reply(const std::string& text);
  DiagnosticMessage reply_to(const DiagnosticMessage& request, const std::function<void(Stream)>& subscribe);

  std::mutex mutex_;
  std::vector<std::shared_ptr<IMessageHandler>> handlers_;         // guarded by mutex_
  std::vector<std::shared_ptr<IRawMessageHandler>> raw_handlers_;  // guarded by mutex_
};
