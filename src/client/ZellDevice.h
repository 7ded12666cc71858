// A device as the client library knows it. Its address is the application's device handle.
#pragma once

#include <atomic>
#include <string>

#include "ZellC.h"
#include "client/RefCounter.h"

// Outlives the session that made it for as long as the application holds it.
struct ZellDevice : zell::RefCounter {
  ZellDevice(uint32_t device_id, std::string device_serial) : id(device_id), serial(std::move(device_serial)) {}

  const uint32_t id;  // counted by the session from 1, never used again
  const std::string serial;
  std::atomic<uint32_t> tracking_mode{eZellTrackingMode_Unknown};  // the last one told to the application
  std::atomic<uint32_t> policy_flags{0};                           // of the server's last answer about this device
};

namespace zell {
using ::ZellDevice;
using DeviceReference = Reference<ZellDevice>;
}  // namespace zell
