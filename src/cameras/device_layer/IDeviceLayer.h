// How the rest of the server sees the cameras.
#pragma once

#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "cameras/capture/CaptureDevice.h"

namespace zell {

class DeviceUpdateListener {
 public:
  virtual ~DeviceUpdateListener() = default;
  // The device set may have changed. It runs on the device layer's thread and may ask the layer for devices, but not
  // add or remove listeners.
  virtual void DevicesUpdated() = 0;
};

// Any thread may call.
class IDeviceLayer {
 public:
  virtual ~IDeviceLayer() = default;

  // In the order of discovery. It also lists fake devices that did not open, for which GetDevice is empty.
  virtual std::vector<uint32_t> GetDeviceIds() const = 0;
  virtual std::shared_ptr<CaptureDevice> GetDevice(uint32_t id) const = 0;  // empty for an unknown id
  virtual std::unordered_map<uint32_t, std::shared_ptr<CaptureDevice>> GetDevices() const = 0;
  virtual uint32_t NextDeviceId() = 0;
  // Listeners are borrowed: whoever adds one removes it before it dies. One added twice is called twice.
  virtual void AddListener(DeviceUpdateListener* listener) = 0;
  virtual void RemoveListener(DeviceUpdateListener* listener) = 0;
  virtual bool RebootDevice(uint32_t id) = 0;  // false when no manager could
};

}  // namespace zell
