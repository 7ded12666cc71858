#include "server/handlers/SettingsHandler.h"

#include <fmt/format.h>

#include <stdexcept>

#include "foundation/system/Version.h"
#include "server/handlers/ImageMask.h"

namespace zell {
namespace {

std::string device_id_text(const JsonValue& payload) {
  return payload.Get("device_id", std::string("None"));
}

uint64_t parse_device_id(const std::string& text) try {
  return std::stoul(text);
} catch (const std::invalid_argument&) {
  throw Refusal(fmt::format("Could not convert {} to numeric value.", text));
} catch (const std::out_of_range&) {
  throw Refusal(fmt::format("Could not convert {} to numeric value, request ID is too high.", text));
}

bool BoolFromString(const std::string& text) {
  if (text == "true") return true;
  if (text == "false") return false;
  throw Refusal(fmt::format("Could not convert {} to boolean value.", text));
}

const JsonValue& require_field(const JsonValue& payload, const char* key) {
  const JsonValue* member = payload.Find(key);
  if (!member) throw Refusal(fmt::format("Expected \"{}\" field.", key));
  return *member;
}

JsonValue list_devices(IClientLayer& clients) {
  JsonValue::Array devices;
  for (const DeviceSummary& device : clients.get_devices()) {
    devices.push_back(JsonValue::Hash{{"device_id", device.id},
                                      {"type", device.type},
                                      {"clients", device.clients},
                                      {"streaming", device.streaming},
                                      {"serial_number", device.serial_number},
                                      {"device_firmware", device.device_firmware}});
  }
  return devices;
}

JsonValue describe_device(IClientLayer& clients, const JsonValue& payload) {
  const std::string id = device_id_text(payload);
  const auto device = clients.get_device_info(static_cast<uint32_t>(parse_device_id(id)));
  if (!device) throw Refusal(fmt::format("No active device at ID: {}", id));
  const Eigen::Matrix4d transform = device->device_transform.cast<double>();
  return JsonValue::Hash{{"device_hardware", device->device_hardware},
                         {"device_serial", device->device_serial},
                         {"device_firmware", device->device_firmware},
                         {"device_id", device->device_id},
                         {"device_transform_is_available", device->has_device_transform},
                         {"device_transform_is_set", device->has_custom_device_transform},
                         {"device_transform_configurable", device->device_transform_configurable},
                         {"device_transform", JsonValue::Array(transform.data(), transform.data() + transform.size())},
                         {"device_usb_speed", uint32_t{device->usb_speed}}};
}

JsonValue get_orientation(IClientLayer& clients, JsonValue payload) {
  const uint64_t id = parse_device_id(device_id_text(payload));
  const auto orientation = clients.get_camera_orientation(static_cast<uint32_t>(id));
  if (!orientation) throw Refusal(fmt::format("No active device at ID: {}", id));
  payload["camera_orientation"] = to_string(*orientation);
  return payload;
}

void set_orientation(IClientLayer& clients, const JsonValue& payload) try {
  const std::string text = payload.Get("camera_orientation", std::string("None"));
  RefuseUnless(text != "None", "No orientation specified");
  const CameraOrientation orientation = CameraOrientationFromString(text);
  const uint64_t id = parse_device_id(device_id_text(payload));
  RefuseUnless(clients.set_camera_orientation(static_cast<uint32_t>(id), orientation),
               "Failed to set device orientation");
} catch (const std::runtime_error& error) {
  throw Refusal(fmt::format("Failed to deserialise {} into a CameraOrientation enumeration:", error.what()));
}

void set_image_mask(IClientLayer& clients, const JsonValue& payload) {
  const int32_t id = payload.Get("device_id", no_device);
  RefuseUnless(id != no_device, "device_id was not found");
  clients.set_image_mask(id, MaskFromJson(payload));
}

void refuse_analytics() {
  throw Refusal("analytics is no longer supported");
}

}  // namespace

SettingsHandler::SettingsHandler(IClientLayer* clients) : RequestHandler("Settings handler") {
  on("GetServerInfo", [] {
    return JsonValue::Hash{{"server_version", fmt::format("v{}-{}", software_version, build_id)}};
  });

  on("GetDevices", [=] { return list_devices(*clients); });
  on("GetDeviceInfo", [=](const JsonValue& payload) { return describe_device(*clients, payload); });
  on("GetCameraOrientation", [=](const JsonValue& payload) { return get_orientation(*clients, payload); });
  on("SetCameraOrientation", [=](const JsonValue& payload) { set_orientation(*clients, payload); });
  on("GetImageMask", [=](const JsonValue& payload) {
    const int32_t id = payload.Get("device_id", no_device);
    return MaskToJson(clients->get_image_mask(id), id);
  });
  on("SetImageMask", [=](const JsonValue& payload) { set_image_mask(*clients, payload); });

  on("GetAllowImages", [=] { return clients->get_allow_images(); });
  on("SetAllowImages", [=](const JsonValue& payload) {
    const bool allowed = BoolFromString(payload.AsString());
    if (allowed != clients->get_allow_images()) clients->set_allow_images(allowed);
  });
  on("GetPause", [=] { return clients->get_paused(); });
  on("SetPause", [=](const JsonValue& payload) { clients->set_paused(BoolFromString(payload.AsString())); });
  on("GetHandScaleFactor", [=] { return JsonValue::Hash{{"scale_factor", double{clients->get_hand_scale_factor()}}}; });
  on("SetHandScaleFactor", [=](const JsonValue& payload) {
    clients->set_hand_scale_factor(require_field(payload, "scale_factor").AsFloat());
  });
  on("GetFrameSubtraction", [=] {
    return JsonValue::Hash{
        {"frame_subtraction",
         ValueOrRefuse(clients->get_frame_subtraction(),
                       "Could not get Frame Subtration setting - may not exist in hand_tracker_config file")}};
  });
  on("SetFrameSubtraction", [=](const JsonValue& payload) {
    clients->set_frame_subtraction(require_field(payload, "frame_subtraction").AsBool());
  });
  on("GetISPEnabled", [=] { return clients->get_isp_enabled(); });
  on("SetISPEnabled",
     [=](const JsonValue& payload) { clients->set_isp_enabled(require_field(payload, "isp_enabled").AsBool()); });

  on("GetAnalyticsEnabled", refuse_analytics);
  on("SetAnalyticsEnabled", refuse_analytics);
  on("GetAnalyticsUUID", refuse_analytics);
}

}  // namespace zell
