#include "cameras/device_layer/DeviceInformation.h"

#include "foundation/log/Logger.h"

namespace zell {

void log_device_information(const CaptureDevice& device) {
  ZELL_LOG(console, info, "Device Type: {}, Firmware: {}, Serial Number: {}", device.get_device_type(),
           device.get_firmware_version(), device.get_serial_number());
}

}  // namespace zell
