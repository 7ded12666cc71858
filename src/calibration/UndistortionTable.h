// The coarse map from directions to image positions with which a frame is undistorted.
#pragma once

#include <array>
#include <memory>

#include "calibration/Calibration.h"

constexpr int undistortion_table_size = 64;  // rows and columns

// One table per camera. Entry (row r, column c) tells where the ray (-3.9375 + 0.125 c, -3.9375 + 0.125 r) meets the
// image: the horizontal position as a fraction of the width, then 1 minus the vertical one as a fraction of the height.
using UndistortionTables = std::array<std::array<float, 2 * undistortion_table_size * undistortion_table_size>, 2>;

// A calibration without a lens model, or none at all, gets a fixed table. The right camera's table may stay zero when
// `both_cameras` is off.
std::shared_ptr<UndistortionTables> GenerateUndistortionTable(
    const std::shared_ptr<const zell::Calibration>& calibration, bool both_cameras);
