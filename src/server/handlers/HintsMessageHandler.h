#pragma once

#include "cameras/device_layer/IDeviceLayer.h"
#include "server/core_layer/ICoreLayer.h"
#include "server/handlers/RequestHandler.h"

namespace zell {

// Tells which hints clients asked for on a device, and which are in force.
class HintsMessageHandler : public RequestHandler {
 public:
  HintsMessageHandler(ICoreLayer* core, IDeviceLayer* devices);  // both outlive the handler
};

}  // namespace zell
