#include "server/handlers/HintsMessageHandler.h"

namespace zell {

HintsMessageHandler::HintsMessageHandler(ICoreLayer* core, IDeviceLayer* devices) {
  on("GetHints", [=](const JsonValue& payload) {
    const int32_t id = payload.Get("device_id", 0);
    RefuseUnless(devices->GetDevice(id) != nullptr, "Could not get hints - device ID does not exist");
    const std::vector<std::string> requested = core->getRequestedHints(id);
    const std::vector<std::string> active = core->getActiveHints(id);
    return JsonValue::Hash{{"active_hints", JsonValue::Array(active.begin(), active.end())},
                           {"device_id", id},
                           {"requested_hints", JsonValue::Array(requested.begin(), requested.end())}};
  });
}

}  // namespace zell
