/*
 * Prints a block of details for each device on the server's list. ListDevices() first builds the
 * records from that list, then asks for information and orientation device by device and fills in
 * the answers. Printing starts after the last question, so a request without a reply throws before
 * any block is shown.
 */
#include "zellctl/ListDevices.h"

#include <fmt/format.h>

#include <algorithm>
#include <iostream>
#include <stdexcept>
#include <vector>

#include "zellctl/DeviceSerials.h"

using zell::JsonValue;

namespace {

// The initial values double as the fallbacks in query_devices() and are printed when no reply
// fills the field.
struct DeviceInfo {
  int32_t device_id = -1;
  std::string type = "UNKNOWN";
  std::string firmware_version = "UNKNOWN";
  std::string serial_number = "UNKNOWN";
  bool streaming = false;
  std::string orientation = "UNKNOWN";
  int32_t client_count = -1;
};

// The id is left out because ListDevices() puts it in the heading above the block.
std::ostream& operator<<(std::ostream& stream, const DeviceInfo& device) {
  return stream << "Type:             " << device.type << "\n"
                << "Firmware version: " << device.firmware_version << "\n"
                << "Serial number:    " << device.serial_number << "\n"
                << "Tracking:         " << (device.streaming ? "true" : "false") << "\n"
                << "Orientation:      " << device.orientation << "\n"
                << "Client count:     " << device.client_count << "\n";
}

std::vector<DeviceInfo> query_devices(SynchronousDiagnosticConnection& server) {
  std::vector<DeviceInfo> devices;
  for (const JsonValue& listed : QueryDeviceList(server)) {
    // The record is added first, so that its own defaults can serve as the fallback for each
    // missing key.
    DeviceInfo& device = devices.emplace_back();
    device.device_id = listed.Get("device_id", device.device_id);
    device.type = listed.Get("type", device.type);
    device.client_count = listed.Get("clients", device.client_count);
    device.streaming = listed.Get("streaming", device.streaming);
  }
  return devices;
}

// The reply's payload, and the device that it names; null when that is none of the list.
std::pair<JsonValue, DeviceInfo*> ask_about(SynchronousDiagnosticConnection& server, const char* type, const char* what,
                                            int32_t device_id, std::vector<DeviceInfo>& devices) {
  const auto reply =
      TryAsk(server, fmt::format(R"({{"type": "{}", "payload": {{ "device_id": {} }} }})", type, device_id));
  if (!reply) throw std::runtime_error(fmt::format("Failed to get device {}. The server did not respond.", what));
  JsonValue payload = reply->GetPayload();
  // A payload without an id counts as naming device 0, which matches only if the list has a device
  // 0.
  const int32_t named = payload.Get("device_id", 0);
  const auto found =
      std::find_if(devices.begin(), devices.end(), [&](const DeviceInfo& device) { return device.device_id == named; });
  // The pointer leads into the caller's vector, so it holds only while that vector neither grows
  // nor goes away.
  return {std::move(payload), found == devices.end() ? nullptr : &*found};
}

}  // namespace

void ListDevices() {
  SynchronousDiagnosticConnection server;
  std::vector<DeviceInfo> devices = query_devices(server);
  for (size_t i = 0; i < devices.size(); ++i) {
    const int32_t id = devices[i].device_id;
    // The answer goes to the device that the reply names, which need not be devices[i]. If it
    // names none on the list, device is null and the answer is dropped.
    if (const auto [details, device] = ask_about(server, "GetDeviceInfo", "information", id, devices); device) {
      device->serial_number = details.Get("device_serial", std::string());
      device->firmware_version = details.Get("device_firmware", std::string());
    }
    if (const auto [mounting, device] = ask_about(server, "GetCameraOrientation", "orientation", id, devices); device)
      device->orientation = mounting.Get("camera_orientation", std::string());
  }
  // An empty list skips both loops, so this line is then the whole output.
  if (devices.empty()) std::cout << "No devices connected to the service.\n";
  for (const DeviceInfo& device : devices)
    std::cout << "==== Device " << device.device_id << " ====\n" << device << std::endl;
}
