// Rotation matrices, the other ways to write a rotation, and small transforms, in single and double precision. Matrices
// turn column vectors, counter-clockwise when the axis points at the viewer; angles are in radians. Nothing here
// throws: what has no answer gives infinities or NaN.
#pragma once

#include <cmath>
#include <limits>
#include <numbers>

#include "geometry/Quaternions.h"

namespace zell {

// x' = M x + t as [M | t].
template <typename T>
using Transform3x4 = Eigen::Matrix<T, 3, 4>;

// The matrix that takes p to v x p.
template <typename T>
Eigen::Matrix3<T> SkewSymmetricMatrix(const Eigen::Vector3<T>& v) {
  return Eigen::Matrix3<T>{{T(0), -v.z(), v.y()}, {v.z(), T(0), -v.x()}, {-v.y(), v.x(), T(0)}};
}

// A Cayley vector is the axis times the tangent of half the angle.
template <typename T>
Eigen::Matrix3<T> CayleyToRotationMatrix(const Eigen::Vector3<T>& v) {
  const T square = v.squaredNorm();
  return ((1 - square) * Eigen::Matrix3<T>::Identity() + 2 * v * v.transpose() + 2 * SkewSymmetricMatrix(v)) /
         (1 + square);
}

template <typename T>
Eigen::Matrix2<T> CayleyToRotationMatrix2D(T s) {
  return Eigen::Matrix2<T>{{1 - s * s, -2 * s}, {2 * s, 1 - s * s}} / (1 + s * s);
}

// A half-turn has no Cayley vector.
template <typename T>
Eigen::Vector3<T> RotationMatrixToCayley(const Eigen::Matrix3<T>& rotation) {
  const Eigen::Matrix3<T> identity = Eigen::Matrix3<T>::Identity();
  const Eigen::Matrix3<T> x = (rotation + identity).inverse() * (identity - rotation);
  return {x(1, 2), x(2, 0), x(0, 1)};
}

template <typename T>
Eigen::Matrix3<T> AngleAxisToMatrix(const Eigen::Vector3<T>& unit_axis, T angle) {
  return Eigen::AngleAxis<T>(angle, unit_axis).toRotationMatrix();
}

// The vector is the axis times the angle.
template <typename T>
Eigen::Matrix3<T> RotationVectorToMatrix(const Eigen::Vector3<T>& v) {
  if (v.squaredNorm() < std::numeric_limits<T>::epsilon())
    return Eigen::Matrix3<T>::Identity() + SkewSymmetricMatrix(v);
  const T angle = v.norm();
  return AngleAxisToMatrix<T>(v / angle, angle);
}

template <typename T>
Eigen::Matrix4<T> AngleAxisToTransform(const Eigen::Vector3<T>& unit_axis, T angle) {
  Eigen::Matrix4<T> transform = Eigen::Matrix4<T>::Identity();
  transform.template topLeftCorner<3, 3>() = AngleAxisToMatrix(unit_axis, angle);
  return transform;
}

// The angles about x, y and z of a rotation that turns about y first, then z, then x.
template <typename T>
Eigen::Vector3<T> EulerAnglesFromRotationMatrix(const Eigen::Matrix3<T>& r) {
  return {std::atan2(r(2, 1), r(1, 1)), std::atan2(r(0, 2), r(0, 0)), -std::asin(r(0, 1))};
}

template <typename T>
struct AxisAngle {
  Eigen::Vector3<T> axis;  // a x b, not of unit length
  T angle;                 // from -pi/2 to 0; an obtuse angle gives that of its supplement
};

template <typename T>
AxisAngle<T> AxisAngleBetween(const Eigen::Vector3<T>& a, const Eigen::Vector3<T>& b) {
  const Eigen::Vector3<T> axis = a.cross(b);
  return {axis, static_cast<T>(-std::asin(static_cast<double>(axis.norm() / (a.norm() * b.norm()))))};
}

// Removes what rounding did to a rotation. A mirrored rotation stays mirrored.
template <typename T>
void OrthonormalizeRotation(Eigen::Matrix3<T>& m) {
  m.col(0).normalize();
  m.col(1) -= m.col(0).dot(m.col(1)) * m.col(0);
  m.col(1).normalize();
  const Eigen::Vector3<T> normal = m.col(0).cross(m.col(1));
  m.col(2) = normal.dot(m.col(2)) < 0 ? Eigen::Vector3<T>(-normal) : normal;
}

// Whether all elements lie within rounding of zero; not when one is NaN.
template <typename T>
bool IsNearZeroMatrix(const Eigen::Matrix3<T>& m) {
  return (m.array().abs() < 100 * std::numeric_limits<T>::epsilon()).all();
}

// Rows of unit length at right angles.
template <typename T>
bool IsOrthonormal(const Eigen::Matrix3<T>& m) {
  return IsNearZeroMatrix<T>(m * m.transpose() - Eigen::Matrix3<T>::Identity());
}

// Rows at right angles, of whatever finite length.
template <typename T>
bool IsOrthogonal(const Eigen::Matrix3<T>& m) {
  Eigen::Matrix3<T> products = m * m.transpose();
  products.diagonal() *= T(0);
  return IsNearZeroMatrix(products);
}

// Mirrors in the plane to which v is normal.
template <typename T>
Eigen::Matrix3<T> HouseholderMatrix(const Eigen::Vector3<T>& v) {
  return Eigen::Matrix3<T>::Identity() - 2 / v.squaredNorm() * v * v.transpose();
}

template <typename T>
Eigen::Matrix3<T> HalfTurnMatrix(const Eigen::Vector3<T>& v) {
  return -HouseholderMatrix(v);
}

// For u evenly distributed in [0, 1) and a scale of 1, every rotation is equally likely.
template <typename T>
Eigen::Matrix3<T> RandomRotationMatrix(const Eigen::Vector3<T>& u, T scale) {
  const T angle1 = static_cast<T>(2 * std::numbers::pi * u.y()), angle2 = static_cast<T>(2 * std::numbers::pi * u.z());
  const T radius1 = scale * std::sqrt(1 - u.x()), radius2 = scale * std::sqrt(u.x());
  return Eigen::Quaternion<T>(radius2 * std::cos(angle2), radius1 * std::sin(angle1), radius1 * std::cos(angle1),
                              radius2 * std::sin(angle2))
      .toRotationMatrix();
}

// Blends the elements and gives the rows unit length again, which suits rotations that are close to each other.
template <typename T>
Eigen::Matrix3<T> BlendRotationMatrices(const Eigen::Matrix3<T>& a, const Eigen::Matrix3<T>& b, T t) {
  Eigen::Matrix3<T> blend = (1 - t) * a + t * b;
  for (int row = 0; row < 3; ++row) blend.row(row).normalize();
  return blend;
}

// Three rows at right angles, the last of them v.
template <typename T>
Eigen::Matrix3<T> BasisFromDirection(const Eigen::Vector3<T>& v) {
  const Eigen::Vector3<T> side = Eigen::Vector3<T>(-v.y(), v.x(), T(0)).normalized();
  Eigen::Matrix3<T> basis;
  basis << side.transpose(), side.cross(v).transpose(), v.transpose();
  return basis;
}

template <typename T>
Eigen::Vector3<T> LerpVector(const Eigen::Vector3<T>& a, const Eigen::Vector3<T>& b, T t) {
  return (1 - t) * a + t * b;
}

// Turns the unit vector a towards b at an even speed.
template <typename T>
Eigen::Vector3<T> SlerpDirection(const Eigen::Vector3<T>& a, const Eigen::Vector3<T>& b, T t) {
  const T dot = a.dot(b);
  if (dot > T(0.9995)) return (a + t * (b - a)).normalized();
  const T angle = std::acos(dot);
  return std::cos(t * angle) * a + std::sin(t * angle) * (b - dot * a).normalized();
}

template <typename T>
Transform3x4<T> SimilarityTransform(const Eigen::Vector3<T>& translation, const Eigen::Matrix3<T>& rotation, T scale) {
  Transform3x4<T> transform;
  transform << scale * rotation, translation;
  return transform;
}

template <typename T>
Eigen::Matrix4<T> TranslationMatrix(const Eigen::Vector3<T>& translation) {
  Eigen::Matrix4<T> transform = Eigen::Matrix4<T>::Identity();
  transform.template topRightCorner<3, 1>() = translation;
  return transform;
}

template <typename T>
Eigen::Matrix4<T> ScaleMatrix(const Eigen::Vector3<T>& scale) {
  return scale.homogeneous().asDiagonal();
}

}  // namespace zell
