#include "server/handlers/CalibrationSettingsMessageHandler.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <cmath>

#include "foundation/json/JsonText.h"
#include "foundation/log/Logger.h"

namespace zell {
namespace {

JsonValue get_calibration(ICoreLayer& core, const JsonValue& payload) {
  const int32_t id = payload.Get("device_id", 0);
  const std::string format = payload.Get("format", std::string("tensor"));
  const auto calibration = core.getCalibration(id);
  RefuseUnless(calibration != nullptr, "Failed to get device calibration");
  RefuseUnless(format == "tensor" || format == "json", "Invalid 'format' parameter");

  JsonValue data;
  if (format == "json") {
    data = calibration->to_json();
  } else {
    JsonValue::Array numbers;
    for (const float number : calibration->as_vector()) numbers.push_back(double{number});
    data = std::move(numbers);
  }
  return JsonValue::Hash{
      {"data", std::move(data)}, {"device_id", id}, {"format", format}, {"type", calibration->type_name()}};
}

}  // namespace

CalibrationSettingsMessageHandler::CalibrationSettingsMessageHandler(ICoreLayer* core)
    : RequestHandler("Settings handler") {
  on("GetCalibration", [=](const JsonValue& payload) { return get_calibration(*core, payload); });
}

std::optional<std::string> RawCalibrationSettingsMessageHandler::HandleMessage(const std::string& text) {
  ZELL_LOG(console, debug, "Settings handler received {}", text);
  if (text.rfind("GetCalibration", 0) != 0) return std::nullopt;
  const auto id = core_->getDefaultDeviceId();
  if (!id) return "No devices available";
  const auto calibration = core_->getCalibration(*id);
  if (!calibration) return fmt::format("Calibration not available for device ID {}", *id);

  std::vector<std::string> numbers;
  for (const float number : calibration->as_vector())
    numbers.push_back(std::isfinite(number) ? fmt::format("{:.6f}", number) : "null");
  return fmt::format(R"({{"type":"{}","data":[{}]}})", EscapeJson(calibration->type_name()), fmt::join(numbers, ","));
}

}  // namespace zell
