/*
 * Opens a capture device and tells the caller whether to go on with it. A device that opens
 * normally is admitted unless it can name neither its firmware nor its serial number. When opening
 * throws firmware_out_of_date, control goes to replace_firmware, and the device is then closed and
 * refused whether or not the update worked. Serial numbers whose update threw stay in blacklist_
 * until a later open succeeds.
 */
#include "cameras/device_layer/UvcAdmission.h"

#include <stdexcept>
#include <thread>
#include <utility>

#include "cameras/device_layer/DeviceInformation.h"
#include "foundation/log/Logger.h"
#include "wire/telemetry/TelemetryHost.h"

namespace zell {
namespace {

void notify_users(const char* text, bool is_error) {
  if (TelemetryHost* host = TelemetryHost::GetInstance())
    host->GetNotificationSender()->SendNotification(text, is_error);
}

}  // namespace

UvcAdmission::UvcAdmission(std::function<void(uint32_t)> forget_device, std::chrono::milliseconds notice)
    : forget_device_(std::move(forget_device)), notice_(notice) {}

bool UvcAdmission::update_uvc_firmware(uint32_t id, uvc::CaptureDevice& device) {
  ZELL_LOG(console, info, "Opening capture device with ID {}", id);
  try {
    if (!device.open()) {
      ZELL_LOG(console, error, "Failed to open capture device ID {}", id);
      return false;
    }
  } catch (const firmware_out_of_date& versions) {
    replace_firmware(id, device, versions);
    device.close();
    return false;
  }
  // Either value alone is enough to be admitted; the device is refused only when both are unknown.
  if (device.get_firmware_version() == "UNKNOWN" && device.get_serial_number() == "UNKNOWN") {
    ZELL_LOG(console, error, "Firmware and serial number for capture device ID {} are UNKNOWN", id);
    return false;
  }
  log_device_information(device);
  // The device opened without asking for an update, so an earlier failure no longer counts against
  // it.
  blacklist_.erase(device.get_serial_number());
  return true;
}

void UvcAdmission::replace_firmware(uint32_t id, uvc::CaptureDevice& device, const firmware_out_of_date& versions) {
  try {
    const std::string serial_number = device.get_serial_number();
    // Looked up before the notice and the wait, so that a device that failed earlier costs the
    // user neither.
    if (blacklist_.count(serial_number)) {
      ZELL_LOG(console, warning, "Device {} has been blacklisted. Possibly due to a previous firmware upgrade failure.",
               serial_number);
      return;
    }
    if (TelemetryHost::GetInstance()) {
      notify_users(
          "Your device's firmware is out of date and needs to be upgraded. Please do not unplug your device for the "
          "next 60s while we update it.",
          false);
      // Blocks the calling thread. Without a telemetry host nobody would see the notice, so there
      // is no wait either.
      std::this_thread::sleep_for(notice_);
    }
    ZELL_LOG(console, warning, "Device's firmware is out of date (v{}). Attempting to update to (v{}) ...",
             versions.current(), versions.required());
    forget_device_(id);
    device.update_firmware();
    notify_users("Your device's firmware has been successfully updated.", false);
  } catch (const std::runtime_error& error) {
    const std::string serial_number = device.get_serial_number();
    ZELL_LOG(console, warning, "Error updating firmware: {}. Ignoring device: {}", error.what(), serial_number);
    notify_users(
        "The device's firmware update failed. Please unplug the device from your computer, restart the device, and "
        "plug the device back in to retry the process.",
        true);
    blacklist_.insert(serial_number);
  }
}

}  // namespace zell
