// Calibrations that come with camera images.
#pragma once

#include <array>
#include <memory>

#include "calibration/Calibration.h"
#include "wire/image_message/ImageMessage_generated.h"

namespace zell {

// From the tables of the left and the right image, of which either may be null. Empty when they hold no calibration,
// and with a warning when they hold a broken one.
std::shared_ptr<const Calibration> calib_from_fb(const std::array<const FlatBuffers::CalibrationGen2*, 2>& tables);

}  // namespace zell
