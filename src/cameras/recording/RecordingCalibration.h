// The calibrations that come with recordings.
#pragma once

#include <cstdint>
#include <memory>

#include "calibration/Calibration.h"
#include "foundation/json/JsonValue.h"

namespace zell::fake {

// Finds out which model the JSON describes. The size is that of one camera's image. Empty for an unknown form; throws
// when the form is known but damaged, and for a value that is no object.
std::shared_ptr<const Calibration> LoadCalibrationFromJson(const JsonValue& json, int32_t width, int32_t height);

}  // namespace zell::fake
