#include "server/handlers/BroadcastServerSettingsMessageHandler.h"

#include <fmt/format.h>

#include "foundation/log/Logger.h"
#include "server/control_server/Replies.h"

namespace zell {
namespace {

constexpr const char* control_version = "3.0.0";

}  // namespace

std::optional<DiagnosticMessage> BroadcastServerSettingsMessageHandler::HandleMessage(
    const DiagnosticMessage& request) {
  ZELL_LOG(console, debug, "Settings handler received {}", request.ToJson());
  const std::string& type = request.GetType();
  if (type == "GetImageScaleFactor") return ReplyWithPayload(request, double{host_->GetImageScaleFactor()});
  if (type == "SetImageScalingEnabled") {
    host_->SetImageScalingEnabled(request.GetPayload().AsBool());
    return request;
  }
  if (type == "GetVersion") return ReplyWithPayload(request, control_version);
  return std::nullopt;
}

std::optional<std::string> RawBroadcastServerSettingsMessageHandler::HandleMessage(const std::string& text) {
  ZELL_LOG(console, debug, "Raw settings handler received {}", text);
  if (text.rfind("GetVersion", 0) != 0) return std::nullopt;
  return fmt::format("Version={}", control_version);
}

}  // namespace zell
