#include "server/handlers/DeviceMessageHandler.h"

namespace zell {

DeviceMessageHandler::DeviceMessageHandler(IDeviceLayer* devices) {
  on("RebootDevice", [=](const JsonValue& payload) {
    const int32_t id = payload.Get("device_id", 0);
    RefuseUnless(devices->RebootDevice(id), "Device does not support rebooting");
    return JsonValue::Hash{{"device_id", id}};
  });
}

}  // namespace zell
