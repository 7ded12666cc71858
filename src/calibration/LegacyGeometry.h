// Geometry of the legacy device frame: millimetres, x to the left, y along the optical axis, z down the image.
#pragma once

#include <Eigen/Core>
#include <cstdint>
#include <optional>

#include "data/Matrix4f.h"

namespace zell {

Matrix4f TranslationX(float x);

// The quarter turn about the y axis for a camera's rotation type: 1 and 2 turn in opposite directions, any other
// value is no turn.
Matrix4f CameraRotationMatrix(int32_t rotation_type);

// A camera's pose (translation in metres) in the axes and millimetres of the legacy frame. Columns 0 to 2 are the
// rotation, column 3 the translation.
Eigen::Matrix<float, 3, 4> CameraExtrinsicsToLegacy(const Eigen::Matrix3f& rotation,
                                                    const Eigen::Vector3f& translation);

// Turns rectilinear x and z in [-4, 4] into pixel positions of an image.
Matrix4f LegacyScaleOffsetMatrix(float width, float height);

// Truncates, and stays within 32 bits.
int64_t MillimetresToMicrometres(float baseline);

// The distance between two cameras in micrometres, truncated.
int64_t MetresToMicrometres(const Eigen::Vector3f& distance);

// The poses of two cameras on a common baseline (millimetres) with the origin midway between them, as the legacy
// stereo and the fisheye model have them.
Matrix4f StereoExtrinsicMatrix(float baseline, uint32_t camera);
std::optional<Matrix4f> StereoTransformToOrigin(float baseline, int32_t origin);

}  // namespace zell
