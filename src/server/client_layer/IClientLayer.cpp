#include "server/client_layer/IClientLayer.h"

#include <fmt/format.h>

#include <tuple>

#include "foundation/json/JsonText.h"

namespace zell {

bool DeviceSummary::operator==(const DeviceSummary& other) const {
  return std::tie(id, type, clients, streaming, serial_number) ==
         std::tie(other.id, other.type, other.clients, other.streaming, other.serial_number);
}

std::string ToJson(const DeviceSummary& device) {
  return fmt::format(
      R"({{"id":{},"type":"{}","clients":{},"streaming":{},"serial_number":"{}", "device_firmware":"{}"}})", device.id,
      EscapeJson(device.type), device.clients, device.streaming, EscapeJson(device.serial_number),
      EscapeJson(device.device_firmware));
}

bool DeviceDetails::operator==(const DeviceDetails& other) const {
  return std::tie(device_id, device_hardware, device_firmware, device_serial) ==
         std::tie(other.device_id, other.device_hardware, other.device_firmware, other.device_serial);
}

}  // namespace zell
