#include "server/handlers/DeviceMessageHandler.h"

#include "server/control_server/Replies.h"

namespace zell {

std::optional<DiagnosticMessage> DeviceMessageHandler::HandleMessage(const DiagnosticMessage& request) {
  if (request.GetType() != "RebootDevice") return std::nullopt;
  const int32_t id = request.GetPayload().Get("device_id").AsInt32();
  if (!devices_->RebootDevice(static_cast<uint32_t>(id)))
    return ReplyWithError(request, "Device does not support rebooting");
  return ReplyWithPayload(request, JsonValue::Hash{{"device_id", id}});
}

}  // namespace zell
