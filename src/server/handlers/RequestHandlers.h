#pragma once

#include <memory>

#include "cameras/device_layer/IDeviceLayer.h"
#include "foundation/config/Config.h"
#include "server/client_layer/IClientLayer.h"
#include "server/control_server/BroadcastServerHost.h"
#include "server/core_layer/ICoreLayer.h"

namespace zell {

namespace fake {
class DeviceManager;
}

// What control requests read and change. All of it outlives the handlers, which the control server owns.
struct ControlledParts {
  IClientLayer& clients;
  ICoreLayer& core;
  IDeviceLayer& devices;
  std::shared_ptr<fake::DeviceManager> fake_devices;  // empty when the server runs without them
  Config& settings;
};

// Makes all handlers of control requests. Requests are offered to them in a fixed order.
void RegisterRequestHandlers(BroadcastServerHost& host, const ControlledParts& parts);

}  // namespace zell
