#include "cameras/capture/uvc/CaptureDevice.h"

#include <cstdlib>
#include <exception>
#include <stdexcept>

#include "cameras/capture/uvc/FirmwareOutOfDate.h"
#include "foundation/packages/SemVersion.h"

namespace zell::uvc {

Matrix4f CaptureDevice::get_device_transform() {
  return transform_.get(get_serial_number(), get_device_type());
}

bool CaptureDevice::set_device_transform(const Matrix4f& transform) {
  transform_.set(get_serial_number(), transform);
  notify_device_change();
  return true;
}

bool CaptureDevice::unset_device_transform() {
  transform_.unset(get_serial_number(), get_device_type());
  notify_device_change();
  return true;
}

void CaptureDevice::update_firmware() {
  if (!is_open()) throw std::runtime_error("update_firmware() called without an open device");
  try {
    flash_firmware();
  } catch (const std::runtime_error&) {
    throw;
  } catch (const std::exception& error) {
    throw std::runtime_error(error.what());
  }
}

void CaptureDevice::check_firmware(const std::string& required) const {
  if (std::getenv("LIBVESK_DISABLE_FIRMWARE_UPDATE")) return;
  const std::string current = get_firmware_version();
  if (SemVersion(current) < SemVersion(required)) throw firmware_out_of_date(current, required);
}

}  // namespace zell::uvc
