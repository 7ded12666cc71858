// Where the hands of the sample recording are. Tests compare what arrives at an application with it.
#pragma once

#include <array>
#include <cmath>
#include <numbers>
#include <optional>

namespace samples {

// No hand, then the right one, then both. The recording repeats without a jump.
constexpr int frames_per_phase = 200;
constexpr int frame_count = 3 * frames_per_phase;

// The palm's middle in the device's frame, in millimetres: x to the right of somebody behind the device, y up, z
// towards them. Empty while the hand isn't there.
inline std::optional<std::array<double, 3>> palm(bool left, int frame) {
  if (frame % frame_count < (left ? 2 : 1) * frames_per_phase) return std::nullopt;
  const double turn = 2 * std::numbers::pi * frame / frame_count;
  if (left) return std::array{-130 + 20 * std::cos(2 * turn), 250 + 30 * std::sin(turn), 20 * std::cos(turn)};
  return std::array{130 + 20 * std::sin(2 * turn), 250 + 30 * std::cos(turn), 20 * std::sin(turn)};
}

}  // namespace samples
