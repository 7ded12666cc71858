// Rotations as vectors: the axis times the angle in radians.
#pragma once

#include <Eigen/Core>

namespace zell {

Eigen::Matrix3f RotationMatrix(const Eigen::Vector3f& vector);
Eigen::Vector3f RotationVector(const Eigen::Matrix3f& matrix);

}  // namespace zell
