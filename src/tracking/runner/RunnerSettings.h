// What the server's settings say about tracking runners.
#pragma once

#include <chrono>
#include <optional>

#include "cameras/capture/CaptureDevice.h"
#include "data/Size.h"
#include "foundation/config/Config.h"
#include "tracking/runner/LowPower.h"

namespace zell {

struct RunnerSettings {
  // How long frames or motion samples may be missing before the device counts as broken; absent: for ever.
  std::optional<std::chrono::milliseconds> no_video_device_reboot_timeout, no_imu_device_reboot_timeout;
  std::optional<Size> tracking_image_size;  // scale frames down to this that are larger for the markers' sake
  std::optional<std::chrono::milliseconds> temperature_interval;
  std::optional<LowPowerSettings> low_power;
};

RunnerSettings ReadRunnerSettings(const Config& config, const CaptureDevice& device);

}  // namespace zell
