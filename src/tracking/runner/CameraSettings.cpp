#include "tracking/runner/CameraSettings.h"

#include <utility>

namespace zell {

CameraSettings::Values CameraSettings::values() const {
  const MutexLock lock(mutex_);
  return values_;
}

void CameraSettings::wait_for_request(std::chrono::milliseconds timeout) {
  MutexLock lock(mutex_);
  requested_.wait_for(lock, timeout, [this]() ZELL_REQUIRES(mutex_) { return has_requests_; });
}

std::optional<double> CameraSettings::apply_requests(CaptureDevice& device) {
  Requests requests;
  {
    const MutexLock lock(mutex_);
    std::swap(requests, requests_);
    has_requests_ = false;
  }
  if (requests.exposure_adjustment) device.adjust_illumination(*requests.exposure_adjustment);
  if (requests.gain) device.set_gain(*requests.gain);
  if (requests.pulse_width) device.set_led_pulse_width(static_cast<uint64_t>(*requests.pulse_width));
  if (requests.fps) device.set_fps(*requests.fps);
  if (requests.exposure) device.set_exposure(requests.exposure->nanoseconds, requests.exposure->force);
  return requests.fps;
}

void CameraSettings::read_values(const CaptureDevice& device) {
  Values values = this->values();
  values.fps = device.get_fps();
  values.gain = device.get_gain();
  values.exposure = device.get_exposure();
  if (const auto width = device.get_led_pulse_width()) values.pulse_width = static_cast<int64_t>(*width);
  const MutexLock lock(mutex_);
  values_ = values;
}

}  // namespace zell
