/*
 * Fetches the device list over a given connection and reduces it to a map from id to serial
 * number.
 */
#include "zellctl/DeviceSerials.h"

#include <stdexcept>

zell::JsonValue::Array QueryDeviceList(SynchronousDiagnosticConnection& server) {
  const auto reply = TryAsk(server, R"({"type": "GetDevices"})");
  if (!reply) throw std::runtime_error("Failed to get device information. The server did not respond.");
  return reply->GetPayload().RequireArray();
}

DeviceSerialMap QueryDeviceSerials(SynchronousDiagnosticConnection& server) {
  DeviceSerialMap devices;
  for (const zell::JsonValue& device : QueryDeviceList(server)) {
    // If an id occurs twice, the later entry wins. A device without a serial number stays in the
    // map under a placeholder text.
    if (const zell::JsonValue* id = device.Find("device_id"))
      devices[id->AsInt32()] = device.Get("serial_number", std::string("Unknown serial number"));
  }
  return devices;
}

std::string FormatAvailableDevices(const DeviceSerialMap& devices) {
  std::string text = "Available devices:\n";
  // The map is ordered, so devices appear by ascending id, although the id itself is not shown.
  for (const auto& [id, serial_number] : devices) text += "Device: " + serial_number + "\n";
  return text;
}
