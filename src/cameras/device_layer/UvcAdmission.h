// Decides whether a real camera may be used.
#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <set>
#include <string>

#include "cameras/capture/uvc/CaptureDevice.h"
#include "cameras/capture/uvc/FirmwareOutOfDate.h"

namespace zell {

// Opens cameras and brings old firmware up to date. A camera whose update failed is not flashed again in this
// process. One thread at a time may call.
class UvcAdmission {
 public:
  // `forget_device` makes the managers drop a device that is about to be flashed. `notice` is how long users have
  // to read that they should leave the device plugged in.
  explicit UvcAdmission(std::function<void(uint32_t id)> forget_device,
                        std::chrono::milliseconds notice = std::chrono::seconds(10));

  // True when the device is open and may be used. A camera that was just updated is refused: it restarts, and is
  // admitted when it comes back.
  bool update_uvc_firmware(uint32_t id, uvc::CaptureDevice& device);

 private:
  void replace_firmware(uint32_t id, uvc::CaptureDevice& device, const firmware_out_of_date& versions);

  const std::function<void(uint32_t id)> forget_device_;
  const std::chrono::milliseconds notice_;
  std::set<std::string> blacklist_;  // serial numbers
};

}  // namespace zell
