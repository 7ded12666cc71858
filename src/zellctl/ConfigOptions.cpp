/*
 * Shows or changes one setting, of the whole service or of a device, through JSON requests.
 * RunConfigAction() picks the handler; there a given value means change and a missing one means
 * show. The service settings differ only in a table of words and texts, which run_switch() works
 * through. The device settings query the serial numbers first, then either choose one device to
 * change or ask the devices in turn and print their answers. Unusable input ends in a
 * std::runtime_error.
 */
#include "zellctl/ConfigOptions.h"

#include <fmt/format.h>

#include <map>
#include <stdexcept>

#include "data/CameraOrientation.h"
#include "foundation/json/SaturatingCast.h"
#include "zellctl/DeviceSerials.h"

using zell::CameraOrientation;
using zell::JsonValue;

namespace {

// --- Settings of the whole service

struct ServiceSwitch {
  // Describes an on/off setting, so that a new one needs just another table. The keys of words are
  // matched exactly, case included, and their values are what the server receives.
  const char* subcommand;
  const char* request;  // after "Get" or "Set"
  std::map<std::string, bool> words;
  const char* report;
  const char* on;
  const char* off;
};

// For images-streaming, the value "on" is found as true and sends
// {"type":"SetAllowImages","payload":true}. Without a value, GetAllowImages is asked and a payload
// of true prints "Image streaming to clients is enabled".
void run_switch(const ServiceSwitch& service_switch, const std::optional<std::string>& value) {
  SynchronousDiagnosticConnection server;
  if (value) {
    const auto word = service_switch.words.find(*value);
    if (word == service_switch.words.end())
      throw std::runtime_error(
          fmt::format("Cannot parse {}, please consult zellctl config {} --help for more information.", *value,
                      service_switch.subcommand));
    Demand(server, fmt::format(R"({{"type":"Set{}","payload":{}}})", service_switch.request, word->second));
    return;
  }
  const JsonValue state = Ask(server, fmt::format(R"({{"type":"Get{}"}})", service_switch.request)).GetPayload();
  // A payload of another kind is reported on standard output and does not throw.
  if (state.kind() == JsonValue::Kind::Bool) {
    fmt::print("{} is {}\n", service_switch.report, state.AsBool() ? service_switch.on : service_switch.off);
  } else {
    fmt::print("Diagnostic Message: `Get{}` received but payload corrupt.", service_switch.request);
  }
}

void ConfigImagesStreaming(const ConfigOptions& options) {
  run_switch({"images-streaming",
              "AllowImages",
              {{"on", true}, {"true", true}, {"1", true}, {"off", false}, {"false", false}, {"0", false}},
              "Image streaming to clients",
              "enabled",
              "disabled"},
             options.streaming_value);
}

void ConfigTracking(const ConfigOptions& options) {
  // The request is named after pausing, so "pause" sends true and "resume" false, and a reported
  // true reads as "paused".
  run_switch({"tracking", "Pause", {{"pause", true}, {"resume", false}}, "Tracking service", "paused", "running"},
             options.tracking_value);
}

// --- Settings of one device

// The id of the device to change. `setting` and `available`, the devices to choose from, are for people.
int32_t choose_device(const DeviceSerialMap& devices, const std::optional<std::string>& wanted,
                      const std::string& setting, const std::string& available) {
  if (devices.empty()) throw std::runtime_error("Cannot set " + setting + ": no devices connected to the service");
  // A lone device needs no serial number. With several, guessing could change the wrong one, so
  // the caller must name it.
  if (!wanted) {
    if (devices.size() == 1) return devices.begin()->first;
    throw std::runtime_error("Please specify which device\n" + available);
  }
  for (const auto& [id, serial_number] : devices) {
    // An empty wanted serial matches nothing, even a device whose own serial number is empty.
    if (serial_number == *wanted && !wanted->empty()) return id;
  }
  throw std::runtime_error(fmt::format("Error: Cannot set {} for device \"{}\" which is not currently connected\n{}\n",
                                       setting, *wanted, available));
}

// Calls `print` with the serial number and the reply's payload for each device that answers.
template <typename Print>
void list_devices(SynchronousDiagnosticConnection& server, const DeviceSerialMap& devices, const char* request,
                  const Print& print) {
  // A device without a usable reply is skipped, so one silent device does not hide the others. The
  // serial number printed belongs to the id in the reply: if device 3 is asked and the reply names
  // 5, it is listed under the serial number of 5, or left out when 5 is unknown.
  for (const auto& [asked_id, asked_serial] : devices) {
    const auto reply =
        TryAsk(server, fmt::format(R"({{"type": "{}", "payload": {{ "device_id": {} }} }})", request, asked_id));
    if (!reply) continue;
    const JsonValue payload = reply->GetPayload();
    const JsonValue* id = payload.Find("device_id");
    if (!id || id->kind() != JsonValue::Kind::Int32) continue;
    const auto device = devices.find(id->AsInt32());
    if (device != devices.end()) print(device->second, payload);
  }
}

// The try block spans the whole function and replaces the parser's exception with a message that
// names the rejected value.
CameraOrientation parse_orientation(const std::string& value) try {
  return zell::CameraOrientationFromString(value);
} catch (const std::exception&) {
  throw std::runtime_error(
      fmt::format("Could not construct a camera orientation from {}, pass --help for more information.", value));
}

void ConfigOrientation(const ConfigOptions& options) {
  SynchronousDiagnosticConnection server;
  const DeviceSerialMap devices = QueryDeviceSerials(server);
  if (options.orientation_value) {
    // Parsed before the device is chosen, so a bad orientation is reported first and nothing has
    // been changed.
    const CameraOrientation orientation = parse_orientation(*options.orientation_value);
    const int32_t id = choose_device(devices, options.device_serial, "orientation", FormatAvailableDevices(devices));
    // With id 3, a lone device is sent as 3 and one of several as "3". The format string places
    // the quote on both sides of the id through argument 1.
    const char* quote = devices.size() == 1 ? "" : "\"";  // one of several is named by a text
    Demand(
        server,
        fmt::format(
            R"({{"type": "SetCameraOrientation", "payload": {{ "device_id": {1}{0}{1}, "camera_orientation": "{2}" }} }})",
            id, quote, to_string(orientation)));
    return;
  }
  list_devices(server, devices, "GetCameraOrientation", [](const std::string& serial_number, const JsonValue& payload) {
    // The reply is parsed and turned back into text, so only orientations this program knows are
    // printed. The exception must be caught inside the callback, or it would end the loop in
    // list_devices().
    try {
      const auto orientation = zell::CameraOrientationFromString(payload.Get("camera_orientation", std::string()));
      fmt::print("Device: {} - Orientation: {}\n", serial_number, to_string(orientation));
    } catch (const std::exception&) {
      // The others are listed all the same.
    }
  });
}

void ConfigImageMasking(const ConfigOptions& options) {
  SynchronousDiagnosticConnection server;
  const DeviceSerialMap devices = QueryDeviceSerials(server);
  const std::vector<float>& mask = options.mask_values;
  // An empty list means show, so a mask cannot be cleared by giving no values.
  if (!mask.empty()) {
    if (mask.size() != 4 && mask.size() != 5)
      throw std::runtime_error(fmt::format(
          "Incorrect number of inputs. Expected: 4 or 5, actual: {}. Pass --help for more information", mask.size()));
    // The size test also guards begin(): with no devices the general text is built, and
    // choose_device() then throws.
    const std::string available =
        devices.size() == 1 ? "Available device: " + devices.begin()->second : FormatAvailableDevices(devices);
    const int32_t id = choose_device(devices, options.device_serial, "image mask", available);
    // The fifth value is optional: 0.1 0.9 0.2 0.8 sends these as lower, upper, left and right,
    // with grey level 0.
    const int32_t grey_level = mask.size() == 5 ? zell::SaturatingCast<int32_t>(mask[4]) : 0;
    Demand(
        server,
        fmt::format(
            R"({{"type":"SetImageMask","payload":{{"device_id":{},"lower":{},"upper":{},"left":{},"right":{},"grey_level":{}}}}})",
            id, mask[0], mask[1], mask[2], mask[3], grey_level));
    return;
  }
  list_devices(server, devices, "GetImageMask", [](const std::string& serial_number, const JsonValue& mask) {
    fmt::print("Device: {} - Mask Config: {}, {}, {}, {}, grey level: {}\n", serial_number, mask.Get("lower", 0.0f),
               mask.Get("upper", 0.0f), mask.Get("left", 0.0f), mask.Get("right", 0.0f), mask.Get("grey_level", 0));
  });
}

}  // namespace

// None returns without making a connection. The other actions each make their own inside the
// handler, and exceptions pass through to the caller.
void RunConfigAction(const ConfigOptions& options) {
  switch (options.action) {
    case ConfigOptions::None:
      return;
    case ConfigOptions::Orientation:
      return ConfigOrientation(options);
    case ConfigOptions::ImagesStreaming:
      return ConfigImagesStreaming(options);
    case ConfigOptions::Tracking:
      return ConfigTracking(options);
    case ConfigOptions::ImageMasking:
      return ConfigImageMasking(options);
  }
}
