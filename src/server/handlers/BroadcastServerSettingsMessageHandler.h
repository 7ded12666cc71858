// Requests about the control server itself.
#pragma once

#include "server/control_server/BroadcastServerHost.h"
#include "server/control_server/MessageHandlers.h"

namespace zell {

class BroadcastServerSettingsMessageHandler : public IMessageHandler {
 public:
  explicit BroadcastServerSettingsMessageHandler(BroadcastServerHost* host) : host_(host) {}
  std::optional<DiagnosticMessage> HandleMessage(const DiagnosticMessage& request) override;

 private:
  BroadcastServerHost* host_;  // outlives the handler
};

class RawBroadcastServerSettingsMessageHandler : public IRawMessageHandler {
 public:
  std::optional<std::string> HandleMessage(const std::string& text) override;
};

}  // namespace zell
