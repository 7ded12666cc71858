#pragma once

#include "cameras/device_layer/IDeviceLayer.h"
#include "server/handlers/RequestHandler.h"

namespace zell {

// Reboots a camera on request.
class DeviceMessageHandler : public RequestHandler {
 public:
  explicit DeviceMessageHandler(IDeviceLayer* devices);  // outlives the handler
};

}  // namespace zell
