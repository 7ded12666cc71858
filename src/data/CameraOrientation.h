// Which way up a camera device is mounted.
#pragma once

#include <cstdint>
#include <string>

namespace zell {

enum class CameraOrientation : int32_t { Automatic = 0, FixedNormal = 1, FixedInverted = 2 };

std::string to_string(CameraOrientation orientation);
CameraOrientation CameraOrientationFromString(std::string text);  // throws for an unknown text

}  // namespace zell
