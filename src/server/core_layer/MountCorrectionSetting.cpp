/*
 * Keeps the mount correction in memory behind a mutex, loads it from the settings at construction
 * and turns it into a matrix on request. A merge changes only the copy in memory, so a save has to
 * follow if the change is to outlast the process.
 */
#include "server/core_layer/MountCorrectionSetting.h"

#include <exception>

#include "foundation/log/Logger.h"

namespace zell {
namespace {

constexpr const char* kKey = "mount_correction";
constexpr float kUsualTilt = 15;  // degrees

}  // namespace

MountCorrectionSetting::MountCorrectionSetting(Config& config) : config_(config) {
  try {
    if (const auto stored = config_.Find(kKey)) {
      correction_ = MountCorrection::FromValue(*stored);
    } else {
      // Settings of older servers have no more than a switch.
      correction_ = MountCorrection(config_.Get("tilt_correction", true), kUsualTilt);
      // Writes the new key at once, so that the next start no longer depends on the switch. If
      // that throws, the correction made above stays in force.
      save();
    }
  } catch (const std::exception& error) {
    ZELL_LOG(console, error, "Mount correction settings failure: {}", error.what());
  }
}

MountCorrection MountCorrectionSetting::get() const {
  const MutexLock lock(mutex_);
  return correction_;
}

void MountCorrectionSetting::merge(const MountCorrection& update) {
  const MutexLock lock(mutex_);
  correction_.Merge(update);
}

void MountCorrectionSetting::save() {
  // The mutex is free again before the settings are written, so readers don't wait for that.
  config_.Set(kKey, get().ToValue());
}

Matrix4f MountCorrectionSetting::transform(const Calibration* calibration, const std::string& device_model,
                                           TrackingMode mode) const {
  if (!calibration || mode != TrackingMode::Hmd || device_model != "Quintar Controller 2") return Matrix4f::Identity();
  return get().ToMatrix(*calibration);
}

}  // namespace zell
