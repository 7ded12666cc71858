#pragma once

#include "server/client_layer/IClientLayer.h"
#include "server/control_server/MessageHandlers.h"

namespace zell {

// Image masks and the device list as text commands: "GetImageMask:1", "SetImageMask:{...}" and "GetDevices".
class RawSettingsHandler : public IRawMessageHandler {
 public:
  explicit RawSettingsHandler(IClientLayer* clients) : clients_(clients) {}
  std::optional<std::string> HandleMessage(const std::string& text) override;

 private:
  IClientLayer* clients_;  // outlives the handler
};

}  // namespace zell
