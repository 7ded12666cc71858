/*
 * Turns the server's configuration into typed settings, and lets the device decide on those that
 * depend on its resolution or sensors. Absent keys stay absent optionals, so that the runner can
 * tell a feature that is off from one set to zero.
 */
#include "tracking/runner/RunnerSettings.h"

#include <string_view>

#include "foundation/log/Logger.h"

namespace zell {
namespace {

using std::chrono::milliseconds;

// `Integer` is the type in which the value is read from the configuration.
template <typename Integer>
std::optional<milliseconds> find_time(const Config& config, std::string_view key) {
  // Asked first because the default of Get would make an absent key look like 0. A key that holds
  // 0 gives 0 ms, not an empty result.
  if (!config.Find(key)) return std::nullopt;
  return milliseconds(config.Get(key, Integer{0}));
}

// Whatever the value is, its presence is what counts.
std::optional<LowPowerSettings> find_low_power(const Config& config) {
  const auto values = config.Find("low_power");
  if (!values) return std::nullopt;
  // Starts with the defaults of LowPowerSettings, and each key found replaces one of them. An
  // empty "low_power" object thus switches the mode on with all defaults.
  LowPowerSettings settings;
  if (const auto* fps = values->Find("reduced_model_fps")) settings.reduced_model_fps = fps->AsInt32();
  if (const auto* time = values->Find("inactive_time_ms")) settings.inactive_time = milliseconds(time->AsInt32());
  if (const auto* pose = values->Find("exit_with_pose")) settings.exit_with_pose = pose->AsBool();
  if (const auto* strength = values->Find("exit_pose_strength")) settings.exit_pose_strength = strength->AsFloat();
  ZELL_LOG(console, info,
           "Low power mode is enabled with inactivity timeout {}ms, model framerate reduced to {}fps and exit with "
           "pose: {}",
           settings.inactive_time.count(), settings.reduced_model_fps, settings.exit_with_pose);
  return settings;
}

}  // namespace

RunnerSettings ReadRunnerSettings(const Config& config, const CaptureDevice& device) {
  RunnerSettings settings;
  settings.no_video_device_reboot_timeout = find_time<uint32_t>(config, "no_video_device_reboot_timeout");
  settings.no_imu_device_reboot_timeout = find_time<uint32_t>(config, "no_imu_device_reboot_timeout");
  if (config.Get("full_res_fiducials", false)) {
    const Size camera = device.get_camera_resolution();
    // Keeps the width and doubles the height: a camera of 640x240 gives 640x480.
    settings.tracking_image_size = Size{camera.width, 2 * camera.height};
  }
  // Without a sensor the key isn't even read, and the interval stays absent.
  if (device.has_temperature_sensor()) {
    settings.temperature_interval = find_time<int32_t>(config, "temperature_query_interval_ms");
    if (settings.temperature_interval)
      ZELL_LOG(console, info, "Device temperature being sent to client every {}ms",
               settings.temperature_interval->count());
  }
  settings.low_power = find_low_power(config);
  return settings;
}

}  // namespace zell
