// Keeps the recordings that play as cameras.
#pragma once

#include <cstdint>
#include <exception>
#include <map>
#include <memory>
#include <string>
#include <utility>

#include "cameras/capture/CaptureDevice.h"
#include "cameras/capture/DeviceIDSource.h"
#include "cameras/capture/fake/FakeDeviceDescription.h"
#include "foundation/threads/Mutex.h"

namespace zell::fake {

class CaptureDevice;

// A fake device could not be made.
class DeviceException : public std::exception {
 public:
  explicit DeviceException(std::string message) : message_(std::move(message)) {}
  const char* what() const noexcept override { return message_.c_str(); }

 private:
  std::string message_;
};

// Makes a fake device from its description and owns it until it is removed. Any thread may call.
class DeviceManager : public CaptureDeviceManager {
 public:
  // Without a source the manager numbers its devices from 1.
  explicit DeviceManager(std::shared_ptr<DeviceIDSource> id_source);

  // Returns the new device's id. Works before initialise, too. Throws DeviceException.
  uint32_t create_capture_device(const FakeDeviceDescription& description);

  bool initialise() override;
  void shutdown() override {}
  bool is_initialised() const override;
  std::vector<uint32_t> get_device_ids() override;
  std::shared_ptr<zell::CaptureDevice> get_device(uint32_t id) override;
  void remove_device(uint32_t id) override;
  bool reboot_device(uint32_t) override { return false; }

 private:
  const std::shared_ptr<DeviceIDSource> id_source_;
  mutable Mutex mutex_;  // never held while a device is made or a callback runs
  bool initialised_ ZELL_GUARDED_BY(mutex_) = false;
  std::map<uint32_t, std::shared_ptr<CaptureDevice>> devices_
      ZELL_GUARDED_BY(mutex_);  // in order: the first is the server's default device
};

}  // namespace zell::fake
