#pragma once

#include <Eigen/Eigenvalues>
#include <Eigen/Geometry>
#include <span>

namespace zell {

// The rotation that is closest to all of them. It does not matter which of its two quaternions stands for a rotation,
// neither going in nor coming out. The identity for none.
template <typename T>
Eigen::Quaternion<T> AverageQuaternions(std::span<const Eigen::Quaternion<T>> quaternions) {
  // q q^T is the same for q and -q, and its largest eigenvector is q.
  Eigen::Matrix4<T> sum = Eigen::Matrix4<T>::Zero();
  for (const Eigen::Quaternion<T>& q : quaternions) sum += q.coeffs() * q.coeffs().transpose();
  const Eigen::SelfAdjointEigenSolver<Eigen::Matrix4<T>> solver(sum);
  return Eigen::Quaternion<T>(solver.eigenvectors().col(3)).normalized();
}

}  // namespace zell
