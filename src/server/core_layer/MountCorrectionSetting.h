// How the cameras are mounted, as the user has set it.
#pragma once

#include <string>

#include "calibration/Calibration.h"
#include "calibration/MountCorrection.h"
#include "data/Matrix4f.h"
#include "data/TrackingMode.h"
#include "foundation/config/Config.h"
#include "foundation/threads/Mutex.h"

namespace zell {

// One correction for all devices, kept in the settings. Any thread may call.
class MountCorrectionSetting {
 public:
  // Logs what goes wrong with the settings. A correction that can't be read is enabled and has no effect.
  explicit MountCorrectionSetting(Config& config);

  MountCorrection get() const ZELL_EXCLUDES(mutex_);
  void merge(const MountCorrection& update) ZELL_EXCLUDES(mutex_);
  void save();  // throws std::runtime_error when that fails

  // What the correction does to this device. Only one model is mounted in a way that needs it, and only on a headset.
  Matrix4f transform(const Calibration* calibration, const std::string& device_model, TrackingMode mode) const;

 private:
  Config& config_;
  mutable Mutex mutex_;
  MountCorrection correction_ ZELL_GUARDED_BY(mutex_);
};

}  // namespace zell
