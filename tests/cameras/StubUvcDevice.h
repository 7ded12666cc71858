// A USB camera whose every answer the test decides.
#pragma once

#include <atomic>
#include <functional>
#include <string>

#include "cameras/capture/uvc/CaptureDevice.h"

// Tests steer it through its public members and read the call counters afterwards. It delivers no
// frames and refuses changes of rate, exposure and gain, so it suits tests of opening, firmware,
// transforms and device management.
class StubUvcDevice : public zell::uvc::CaptureDevice {
 public:
  explicit StubUvcDevice(std::string serial_number = "S1", std::string firmware = "2.0.0")
      : serial_number(std::move(serial_number)), firmware(std::move(firmware)) {}

  std::string serial_number, firmware, required_firmware = "1.0.0";
  std::function<void()> on_open, on_flash;
  // When false, open() fails without an exception and skips the firmware check.
  bool opens = true;
  std::atomic<int> open_calls = 0, flash_calls = 0, reboot_calls = 0;

  bool open() override {
    ++open_calls;
    // The hook runs before the state changes, so is_open() still gives the earlier answer inside
    // it.
    if (on_open) on_open();
    // The state is set before the firmware check, because that check throws for old firmware and
    // the device must stay open afterwards to be updated.
    open_ = opens;
    if (open_) check_firmware(required_firmware);
    return open_;
  }
  void close() override { open_ = false; }
  bool is_open() const override { return open_; }
  void reboot() override { ++reboot_calls; }
  std::string get_serial_number() const override { return serial_number; }
  std::string get_firmware_version() const override { return firmware; }
  std::string get_device_type() const override { return "Stub"; }

  std::shared_ptr<zell::ImageFrame> read() override { return nullptr; }
  double get_fps() const override { return 90; }
  bool set_fps(double) override { return false; }
  bool is_valid_fps(double) const override { return false; }
  zell::Size get_resolution() const override { return {}; }
  zell::Size get_camera_resolution() const override { return {}; }
  uint8_t get_camera_count() const override { return 2; }
  uint64_t get_last_frame_time() const override { return 0; }
  int64_t get_exposure() const override { return 0; }
  bool set_exposure(int64_t, bool) override { return false; }
  int32_t get_gain() const override { return 0; }
  bool set_gain(int32_t) override { return false; }
  bool adjust_illumination(float) override { return false; }
  std::shared_ptr<const zell::Calibration> get_calibration() const override { return nullptr; }
  std::string get_calibration_type() const override { return ""; }
  zell::TrackingMode get_default_tracking_mode() const override { return zell::TrackingMode::Desktop; }

 protected:
  void flash_firmware() override {
    // Counted before the hook, so an attempt that on_flash ends with an exception is counted too.
    ++flash_calls;
    if (on_flash) on_flash();
  }

 private:
  std::atomic<bool> open_ = false;
};
