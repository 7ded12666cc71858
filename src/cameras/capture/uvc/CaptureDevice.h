// What all real USB cameras have in common.
#pragma once

#include <string>

#include "cameras/capture/CaptureDevice.h"
#include "cameras/capture/transforms/DeviceTransform.h"

namespace zell::uvc {

// The base of the devices that a back end makes. It keeps the device transform and looks after old firmware;
// streaming and settings come with the back end.
class CaptureDevice : public zell::CaptureDevice {
 public:
  bool has_device_transform() const override { return transform_.is_resolved(); }
  bool has_custom_device_transform() const override { return transform_.is_custom(); }
  bool is_device_transform_configurable() const override { return true; }
  Matrix4f get_device_transform() override;
  bool set_device_transform(const Matrix4f& transform) override;
  bool unset_device_transform() override;

  // Flashes the firmware that belongs to the model; the device then restarts. The device must be open. Every failure
  // is a std::runtime_error that says what went wrong.
  void update_firmware();

  virtual void reboot() = 0;

 protected:
  // For open, once the device is open: throws firmware_out_of_date, and leaves the device open, when its firmware is
  // older than `required` and LIBVESK_DISABLE_FIRMWARE_UPDATE is not set.
  void check_firmware(const std::string& required) const;

  // Finds the model's package in the firmware directory, flashes it and restarts the device. Throws on failure.
  virtual void flash_firmware() = 0;

 private:
  DeviceTransform transform_;
};

}  // namespace zell::uvc
