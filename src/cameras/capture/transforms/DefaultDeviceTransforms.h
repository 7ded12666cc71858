// Where a camera sits in the headsets that the system knows.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "data/Matrix4f.h"

namespace zell {

// Headset name, then the camera's model name, to the transform that takes a point from the camera's space in
// millimetres to the headset's space in metres.
using DeviceTransformTable = std::map<std::string, std::map<std::string, Matrix4f, std::less<>>, std::less<>>;

const DeviceTransformTable& default_device_transforms();

// Null when the table has no transform for the pair.
const Matrix4f* FindDefaultDeviceTransform(std::string_view headset, std::string_view model);

}  // namespace zell
