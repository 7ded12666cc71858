#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "foundation/threads/Mutex.h"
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
  std::vector<std::shared_ptr<IMessageHandler>> handlers() ZELL_EXCLUDES(mutex_);
  std::vector<std::shared_ptr<IRawMessageHandler>> raw_handlers() ZELL_EXCLUDES(mutex_);
  std::optional<std::string> raw_reply(const std::string& text);
  DiagnosticMessage reply_to(const DiagnosticMessage& request, const std::function<void(Stream)>& subscribe);

  zell::Mutex mutex_;
  std::vector<std::shared_ptr<IMessageHandler>> handlers_ ZELL_GUARDED_BY(mutex_);
  std::vector<std::shared_ptr<IRawMessageHandler>> raw_handlers_ ZELL_GUARDED_BY(mutex_);
};
