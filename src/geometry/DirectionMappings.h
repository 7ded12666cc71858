// Directions as points of a plane that lies across the y axis. Points are in single precision whatever the direction.
#pragma once

#include <Eigen/Core>
#include <algorithm>
#include <cmath>

namespace zell {

using PlaneDerivative = Eigen::Matrix<float, 2, 3>;  // of the point's two coordinates by the direction's three

// Covers all directions but -y.
template <typename T>
Eigen::Vector2f DirectionToStereographic(const Eigen::Vector3<T>& d) {
  const float scale = 2 / static_cast<float>(d.y() + d.norm());
  return {-static_cast<float>(d.x()) * scale, static_cast<float>(d.z()) * scale};
}

template <typename T>
PlaneDerivative StereographicDerivative(const Eigen::Vector3<T>& d) {
  const T length = d.norm(), sum = length + d.y(), factor = 2 / (sum * sum * length);
  const Eigen::Vector3<T> along(d.x(), sum, d.z());
  Eigen::Matrix<T, 2, 3> derivative;
  derivative << d.x() * factor * along.transpose(), -d.z() * factor * along.transpose();
  derivative(0, 0) -= 2 / sum;
  derivative(1, 2) += 2 / sum;
  return derivative.template cast<float>();
}

// The plane y = 1 as seen from the origin: straight lines stay straight.
template <typename T>
Eigen::Vector2f DirectionToGnomonic(const Eigen::Vector3<T>& d) {
  return {static_cast<float>(-d.x() / d.y()), static_cast<float>(d.z() / d.y())};
}

template <typename T>
PlaneDerivative GnomonicDerivative(const Eigen::Vector3<T>& d) {
  const T inverse = 1 / d.y(), square = inverse * inverse;
  return Eigen::Matrix<T, 2, 3>{{-inverse, d.x() * square, 0}, {0, -d.z() * square, inverse}}.template cast<float>();
}

// Not of unit length.
template <typename T>
Eigen::Vector3<T> GnomonicToDirection(const Eigen::Vector2f& point) {
  return {-point.x(), T(1), point.y()};
}

template <typename T>
Eigen::Vector2<T> GnomonicToStereographic(const Eigen::Vector2<T>& point) {
  return point * (2 / (std::sqrt(point.squaredNorm() + 1) + 1));
}

// Towards the horizon the scale ends at 400.
template <typename T>
Eigen::Vector2<T> StereographicToGnomonic(const Eigen::Vector2<T>& point) {
  return point * (4 / std::max(4 - point.squaredNorm(), T(0.01)));
}

}  // namespace zell
