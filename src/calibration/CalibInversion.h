// Fits the lens mappings of the legacy stereo model, which the device describes in one direction only.
#pragma once

#include <array>
#include <optional>

namespace CalibInversion {

// Scales a point by (1 + k1 r² + k2 r⁴ + k3 r⁶) / (1 + k4 r² + k5 r⁴ + k6 r⁶), r being its distance from the centre.
// The set is valid up to a squared radius; beyond it the scale stays that of the limit.
struct RationalSet {
  std::array<float, 6> coefficients = {};
  float limit = 0;
  bool to_stereographic = false;

  float Scale(float squared_radius) const;
  // The radius that the set takes to `mapped`. `guess` should lie near it.
  float RadiusBefore(float mapped, float guess) const;
};

// The device's coefficients map the sensor to the undistorted plane. The stereographic plane holds the same rays, but
// reaches beyond 90 degrees.
enum class Mode { PlaneToSensor = 0, StereographicToSensor = 1, SensorToStereographic = 2 };

// Empty when the coefficients describe no usable lens.
std::optional<RationalSet> Fit(const std::array<float, 6>& radial, Mode mode);

}  // namespace CalibInversion
