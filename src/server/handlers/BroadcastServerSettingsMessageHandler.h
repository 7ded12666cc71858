// Requests about the control server itself.
#pragma once

#include "server/control_server/BroadcastServerHost.h"
#include "server/handlers/RequestHandler.h"

namespace zell {

class BroadcastServerSettingsMessageHandler : public RequestHandler {
 public:
  explicit BroadcastServerSettingsMessageHandler(BroadcastServerHost* host);  // outlives the handler
};

class RawBroadcastServerSettingsMessageHandler : public IRawMessageHandler {
 public:
  std::optional<std::string> HandleMessage(const std::string& text) override;
};

}  // namespace zell
