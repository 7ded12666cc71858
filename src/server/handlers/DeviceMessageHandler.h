#pragma once

#include "cameras/device_layer/IDeviceLayer.h"
#include "server/control_server/MessageHandlers.h"

namespace zell {

// Reboots a camera on request.
class DeviceMessageHandler : public IMessageHandler {
 public:
  explicit DeviceMessageHandler(IDeviceLayer* devices) : devices_(devices) {}
  std::optional<DiagnosticMessage> HandleMessage(const DiagnosticMessage& request) override;

 private:
  IDeviceLayer* devices_;  // outlives the handler
};

}  // namespace zell
