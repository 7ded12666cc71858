// A device as the client library knows it. Its address is the application's device handle.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "ZellC.h"
#include "client/session/RefCounter.h"
#include "data/Matrix4f.h"
#include "foundation/threads/Mutex.h"

namespace zell {

// What each device list says anew.
struct DeviceState {
  uint32_t status = 0;  // bits as eZellDeviceStatus_Streaming
  uint8_t camera_count = 2;
  uint32_t image_width = 0, image_height = 0;  // of one camera, as far as the calibration goes
  bool has_transform = false;                  // both its rotation and its translation
  bool transform_available = false;            // somebody has set it
  Matrix4f transform = Matrix4f::Identity();
  std::vector<Matrix4f> extrinsics;  // one for each camera, or none
};

}  // namespace zell

// Outlives the session that made it for as long as the application holds it.
struct ZellDevice : zell::RefCounter {
  // Told by the first list that names the device.
  struct Description {
    std::string serial;
    uint32_t product_id = 0;
    uint32_t baseline = 0;  // micrometres
    float info_1 = 0, info_2 = 0;
    uint32_t info_3 = 0;
  };

  ZellDevice(uint32_t device_id, Description device_description)
      : id(device_id), description(std::move(device_description)) {}

  const uint32_t id;  // counted by the session from 1, never used again
  const Description description;
  const std::string& serial = description.serial;

  // One unchanging state after the other.
  std::shared_ptr<const zell::DeviceState> state() const ZELL_EXCLUDES(mutex_) {
    const zell::MutexLock lock(mutex_);
    return state_;
  }
  void set_state(std::shared_ptr<const zell::DeviceState> state) ZELL_EXCLUDES(mutex_) {
    const zell::MutexLock lock(mutex_);
    state_.swap(state);
  }

  std::atomic<float> frame_rate{-1};                               // frames per second
  std::atomic<uint32_t> tracking_mode{eZellTrackingMode_Unknown};  // the last one told to the application
  std::atomic<uint32_t> policy_flags{0};                           // of the server's last answer about this device
  uint32_t reported_status = 0;                                    // to the application; polling thread only

 private:
  mutable zell::Mutex mutex_;
  std::shared_ptr<const zell::DeviceState> state_ ZELL_GUARDED_BY(mutex_) = std::make_shared<zell::DeviceState>();
};

namespace zell {
using ::ZellDevice;
using DeviceReference = Reference<ZellDevice>;
}  // namespace zell
