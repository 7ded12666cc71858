#include "server/handlers/FakeDeviceMessageHandler.h"

#include <fmt/format.h>

#include <algorithm>
#include <filesystem>
#include <stdexcept>

#include "cameras/capture/fake/DeviceManager.h"
#include "cameras/capture/fake/FakeDeviceDescription.h"
#include "foundation/config/ResourceManager.h"
#include "foundation/json/LowerCase.h"
#include "foundation/log/Logger.h"

namespace zell {
namespace {

struct LocationName {
  const char* text;
  ResourceLocation location;
};
constexpr LocationName location_names[] = {
    {"user", ResourceLocation::User}, {"system", ResourceLocation::System}, {"root", ResourceLocation::Root}};

struct CameraType {
  const char* text;
  int32_t kind;
};
constexpr CameraType camera_types[] = {{"qtc", 0}, {"vro350", 1}, {"qtc2", 2}};

ResourceLocation location_from(const std::string& text) {
  for (const LocationName& name : location_names) {
    if (text == name.text) return name.location;
  }
  throw std::runtime_error("Unable to determine resource directory from: " + text);
}

std::string text_of(ResourceLocation location) {
  return std::find_if(std::begin(location_names), std::end(location_names),
                      [&](const LocationName& name) { return name.location == location; })
      ->text;
}

CaptureDeviceCharacteristics characteristics_of_type(const std::string& camera_type) {
  const std::string lowered = lower_case(camera_type);
  for (const CameraType& type : camera_types) {
    if (lowered == type.text) return CaptureDeviceCharacteristics::GetDefault(type.kind);
  }
  throw std::runtime_error("Unable to construct characteristics from: " + camera_type);
}

// A .bin2 recording describes its camera itself; for any other the request must.
void choose_characteristics(const JsonValue& payload, FakeDeviceDescription& device) {
  if (std::filesystem::path(device.video).extension() == ".bin2") return;
  if (const auto file = GetOptional<std::string>(payload, "characteristics")) {
    if (GetResourceManager()->Exists(*file, device.location))
      device.characteristics = CaptureDeviceCharacteristics::CreateFromFile(*file, device.location);
  } else if (const auto camera_type = GetOptional<std::string>(payload, "camera_type")) {
    device.characteristics = characteristics_of_type(*camera_type);
  } else {
    throw std::runtime_error("Unable to construct characteristics from supplied arguments");
  }
}

void read_video(const JsonValue& payload, FakeDeviceDescription& device) {
  device.video = payload.Get("video", device.video);
  if (const auto location = GetOptional<std::string>(payload, "location")) device.location = location_from(*location);
  if (!GetResourceManager()->Exists(device.video, device.location))
    throw std::runtime_error(
        fmt::format("Unable to add fake device at: {}", GetResourceManager()->GetPath(device.video, device.location)));
}

void read_options(const JsonValue& payload, FakeDeviceDescription& device) {
  device.calibration = payload.Get("calibration", device.calibration);
  device.imu = GetOptional<std::string>(payload, "imu");
  device.imu_calibration = GetOptional<std::string>(payload, "imu_calibration");
  device.load_video = payload.Get("load_video", device.load_video);
  device.load_imu = payload.Get("load_imu", device.load_imu);
  device.looping = payload.Get("looping", device.looping);
  device.fast_playback = payload.Get("fast_playback", device.fast_playback);
  device.device_transform_configurable =
      payload.Get("device_transform_configurable", device.device_transform_configurable);
  device.serial_override = payload.Get("serial_override", device.serial_override);
  if (const auto mode_text = GetOptional<std::string>(payload, "default_tracking_mode")) {
    const auto mode = TrackingModeFromString(*mode_text);
    if (!mode) throw std::runtime_error("Unable to construct tracking mode from: " + *mode_text);
    device.default_tracking_mode = *mode;
  }
}

FakeDeviceDescription description_from(const JsonValue& payload) {
  FakeDeviceDescription device = MakeDefaultFakeDevice();
  if (const JsonValue* temperatures = payload.Find("temperatures")) {
    for (const JsonValue& value : temperatures->GetArray()) device.temperatures.push_back(value.AsFloat());
  }
  read_video(payload, device);
  read_options(payload, device);
  choose_characteristics(payload, device);
  if (const JsonValue* fps = payload.Find("fps")) device.characteristics.SetFps(fps->AsDouble());
  return device;
}

JsonValue describe(const FakeDeviceDescription& device, uint32_t id, const JsonValue& payload) {
  JsonValue::Hash reply{
      {"device_id", id},
      {"video", device.video},
      {"calibration", device.calibration},
      {"characteristics", payload.Get("characteristics", std::string())},
      {"imu", device.imu.value_or("")},
      {"imu_calibration", device.imu_calibration.value_or("")},
      {"load_video", device.load_video},
      {"load_imu", device.load_imu},
      {"looping", device.looping},
      {"fast_playback", device.fast_playback},
      {"default_tracking_mode", to_string(device.default_tracking_mode)},
      {"location", text_of(device.location)},
      {"device_transform_configurable", device.device_transform_configurable},
      {"serial_override", device.serial_override},
      {"camera", payload.Get("camera_type", std::string())},
      {"fps", device.characteristics.fps},
  };
  if (!device.temperatures.empty()) reply.emplace("temperatures", payload.Get("temperatures"));
  return reply;
}

}  // namespace

FakeDeviceMessageHandler::FakeDeviceMessageHandler(std::shared_ptr<fake::DeviceManager> devices)
    : devices_(std::move(devices)) {
  on("AddFakeDevice", [this](const DiagnosticMessage& request) { return HandleAddDevice(request); });
  on("RemoveFakeDevice", [this](const DiagnosticMessage& request) { HandleRemoveDevice(request); });
}

void FakeDeviceMessageHandler::EnsureAvailable() const {
  if (devices_) return;
  constexpr const char* refusal = "Fake devices not enabled, playback is unavailable";
  ZELL_LOG(console, info, "{}", refusal);
  throw fake::DeviceException(refusal);
}

JsonValue FakeDeviceMessageHandler::HandleAddDevice(const DiagnosticMessage& request) {
  ZELL_LOG(console, debug, " handler received {}", request.ToJson());
  EnsureAvailable();
  const std::optional<JsonValue> payload = request.GetOptionalPayload();
  const FakeDeviceDescription device = payload ? description_from(*payload) : MakeDefaultFakeDevice();
  const uint32_t id = devices_->create_capture_device(device);
  return describe(device, id, payload.value_or(JsonValue()));
}

void FakeDeviceMessageHandler::HandleRemoveDevice(const DiagnosticMessage& request) {
  ZELL_LOG(console, debug, " handler received {}", request.ToJson());
  EnsureAvailable();
  const JsonValue payload = request.GetPayload();
  const JsonValue* id = payload.Find("device_id");
  if (!id) throw fake::DeviceException("Missing device_id");
  devices_->remove_device(id->AsUInt32());
  ZELL_LOG(console, info, "Fake device was removed");
}

}  // namespace zell
