// What the solids share.
#pragma once

#include <Eigen/Core>

namespace zell {

// The vector divided by its squared length; zero stays zero.
inline Eigen::Vector3d w_vector(const Eigen::Vector3d& v) {
  const double length2 = v.squaredNorm();
  return length2 > 0 ? Eigen::Vector3d(v / length2) : Eigen::Vector3d::Zero();
}

template <typename... Vectors>
void rotate_all(const Eigen::Matrix3d& m, Vectors&... vectors) {
  ((vectors = m * vectors), ...);
}

// The point of the line a + s b that is nearest to x.
inline Eigen::Vector3d point_on_line(const Eigen::Vector3d& a, const Eigen::Vector3d& b, const Eigen::Vector3d& x) {
  return a + (x - a).dot(b) / b.squaredNorm() * b;
}

}  // namespace zell
