#include "server/handlers/RawSettingsHandler.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include "foundation/json/JsonText.h"
#include "foundation/log/Logger.h"
#include "server/handlers/ImageMask.h"

namespace zell {
namespace {

std::string get_image_mask(IClientLayer& clients, const std::string& text) {
  const auto id = static_cast<uint32_t>(std::stoul(text.substr(std::string("GetImageMask:").size())));
  return MaskToJson(clients.get_image_mask(id), id).ToString();
}

std::string set_image_mask(IClientLayer& clients, const std::string& text) {
  JsonValue mask;
  JsonValue::Parse(text.substr(text.find('{')), mask);
  const int32_t id = mask.Get("device_id", no_device);
  if (id == no_device) return "device_id was not found";
  clients.set_image_mask(id, MaskFromJson(mask));
  return mask.ToString();
}

std::string get_devices(IClientLayer& clients, const std::string& text) {
  std::vector<std::string> devices;
  for (const DeviceSummary& device : clients.get_devices()) devices.push_back(ToJson(device));
  return fmt::format(R"({{"status":0,"value":[{}],"request":"{}"}})", fmt::join(devices, ","), EscapeJson(text));
}

}  // namespace

std::optional<std::string> RawSettingsHandler::HandleMessage(const std::string& text) {
  ZELL_LOG(console, debug, "Raw settings handler received {}", text);
  const std::string command = text.substr(0, text.find(':'));
  if (command == "GetImageMask") return get_image_mask(*clients_, text);
  if (command == "SetImageMask") return set_image_mask(*clients_, text);
  if (command == "GetDevices") return get_devices(*clients_, text);
  return std::nullopt;
}

}  // namespace zell
