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

  float Scale(float squared_radius) const;
};

// The mapping that the device describes: from the sensor to the undistorted plane. The stereographic plane holds the
// same rays, but reaches beyond 90 degrees.
struct Lens {
  RationalSet to_plane = {{}, 36};  // as made: no distortion

  // Empty when the coefficients describe no usable lens.
  static std::optional<Lens> FromDevice(const std::array<float, 6>& radial);

  // Takes a sensor point to the stereographic plane.
  float StereographicScale(float squared_radius) const;
  // The sensor radius that lies at this radius of the stereographic plane. `guess` should lie near it.
  float SensorRadius(float stereographic, float guess) const;

  RationalSet FitPlaneToSensor() const;
  RationalSet FitStereographicToSensor() const;
};

}  // namespace CalibInversion
