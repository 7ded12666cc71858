// Corrects the tracking space of a device that is mounted at a tilt or an offset.
#pragma once

#include <array>
#include <optional>

#include "calibration/Calibration.h"

// A plain value. A tilt or offset of zero is the same as none once it has been stored.
class MountCorrection {
 public:
  using Offset = std::array<double, 3>;

  explicit MountCorrection(bool enabled = true, std::optional<float> tilt = std::nullopt,
                           std::optional<Offset> offset = std::nullopt);

  bool IsEnabled() const { return enabled_; }
  void SetEnabled(bool enabled) { enabled_ = enabled; }
  void SetTilt(float degrees) { tilt_ = degrees; }
  void SetOffset(const Offset& offset) { offset_ = offset; }

  // Reads "tilt" and "offset" only beside "enabled". Throws a bare std::exception for an "offset" that is no array.
  static MountCorrection FromValue(const zell::JsonValue& value);
  zell::JsonValue ToValue() const;

  // Takes over the update's switch. An offset replaces both tilt and offset; a tilt alone removes the offset.
  void Merge(const MountCorrection& update);

  // The identity when disabled and for every calibration but that of a KbRad4 pair.
  zell::Matrix4f ToMatrix(const zell::Calibration& calibration) const;

 private:
  bool enabled_;
  std::optional<float> tilt_;  // degrees, about the axis through both cameras
  std::optional<Offset> offset_;
};
