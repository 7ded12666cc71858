// Parts of rotations and the way between poses, in single and double precision.
#pragma once

#include <Eigen/Geometry>
#include <cmath>
#include <numbers>

#include "geometry/Rotations.h"

namespace zell {

// Turns by t times the angle about the same axis.
template <typename T>
void ScaleRotation(Eigen::Matrix3<T>& rotation, T t) {
  const Eigen::AngleAxis<T> turn(RotationMatrixToQuaternion(rotation));
  rotation = AngleAxisToMatrix<T>(turn.axis(), t * turn.angle());
}

// Turns a towards b by the angle between them times the remainder of t times that angle and pi. For an even way from a
// to b use QuaternionSlerp.
template <typename T>
Eigen::Matrix3<T> InterpolateRotationMatrices(const Eigen::Matrix3<T>& a, const Eigen::Matrix3<T>& b, T t) {
  const Eigen::AngleAxis<T> turn(RotationMatrixToQuaternion<T>(a.transpose() * b));
  const T angle = turn.angle() * std::fmod(t * turn.angle(), std::numbers::pi_v<T>);
  return a * AngleAxisToMatrix<T>(turn.axis(), angle);
}

// The axis times the angle, which is at most pi.
template <typename T>
Eigen::Vector3<T> RotationMatrixToRotationVector(const Eigen::Matrix3<T>& rotation) {
  const Eigen::AngleAxis<T> turn(RotationMatrixToQuaternion(rotation));
  return turn.axis() * turn.angle();
}

// From angles about x, y and z. This turns about y first, then z, then x, as EulerAnglesFromRotationMatrix has it.
template <typename T>
Eigen::Matrix3<T> EulerAnglesToRotationMatrix(const Eigen::Vector3<T>& angles) {
  return AngleAxisToMatrix<T>(Eigen::Vector3<T>::UnitX(), angles.x()) *
         AngleAxisToMatrix<T>(Eigen::Vector3<T>::UnitZ(), angles.z()) *
         AngleAxisToMatrix<T>(Eigen::Vector3<T>::UnitY(), angles.y());
}

// This turns about z first, then y, then x.
template <typename T>
Eigen::Matrix3<T> EulerAnglesToRotationMatrixXYZ(const Eigen::Vector3<T>& angles) {
  return AngleAxisToMatrix<T>(Eigen::Vector3<T>::UnitX(), angles.x()) *
         AngleAxisToMatrix<T>(Eigen::Vector3<T>::UnitY(), angles.y()) *
         AngleAxisToMatrix<T>(Eigen::Vector3<T>::UnitZ(), angles.z());
}

// The rotation without scale, shear and mirror.
template <typename T>
Eigen::Matrix3<T> RotationPart(const Transform3x4<T>& transform) {
  return Eigen::Transform<T, 3, Eigen::AffineCompact>(transform).rotation();
}

// Goes from a to b with a weight for the translation and one for the rotation. The result has no scale.
template <typename T>
Transform3x4<T> BlendTransforms(const Transform3x4<T>& a, const Transform3x4<T>& b, T translation_weight,
                                T rotation_weight) {
  const Eigen::Quaternion<T> rotation = QuaternionSlerp(RotationMatrixToQuaternion(RotationPart(a)),
                                                        RotationMatrixToQuaternion(RotationPart(b)), rotation_weight);
  return SimilarityTransform<T>(LerpVector<T>(a.col(3), b.col(3), translation_weight),
                                QuaternionToRotationMatrix(rotation), 1);
}

}  // namespace zell
