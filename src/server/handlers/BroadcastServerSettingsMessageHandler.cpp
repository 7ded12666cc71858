#include "server/handlers/BroadcastServerSettingsMessageHandler.h"

#include <fmt/format.h>

#include "foundation/log/Logger.h"

namespace zell {
namespace {

constexpr const char* control_version = "3.0.0";

}  // namespace

BroadcastServerSettingsMessageHandler::BroadcastServerSettingsMessageHandler(BroadcastServerHost* host)
    : RequestHandler("Settings handler") {
  on("GetImageScaleFactor", [=] { return double{host->GetImageScaleFactor()}; });
  on("SetImageScalingEnabled", [=](const JsonValue& enabled) { host->SetImageScalingEnabled(enabled.AsBool()); });
  on("GetVersion", [] { return control_version; });
}

std::optional<std::string> RawBroadcastServerSettingsMessageHandler::HandleMessage(const std::string& text) {
  ZELL_LOG(console, debug, "Raw settings handler received {}", text);
  if (text.rfind("GetVersion", 0) != 0) return std::nullopt;
  return fmt::format("Version={}", control_version);
}

}  // namespace zell
