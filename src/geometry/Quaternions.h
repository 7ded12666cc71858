// Quaternions as rotations, in single and double precision. They are stored x, y, z, w; q and -q are the same rotation.
// Nothing here throws: a zero quaternion or vector stays zero where it should get unit length.
#pragma once

#include <Eigen/Core>
#include <Eigen/Geometry>
#include <cmath>
#include <limits>

namespace zell {

// For a unit quaternion: half the angle times the axis.
template <typename T>
Eigen::Quaternion<T> QuaternionLog(const Eigen::Quaternion<T>& q) {
  if (std::abs(static_cast<double>(q.w())) < 0.9999999999) {
    const T angle = std::acos(q.w()), sine = std::sin(angle);
    if (std::abs(static_cast<double>(sine)) >= 1e-10) {
      const T factor = angle / sine;
      return {T(0), q.x() * factor, q.y() * factor, q.z() * factor};
    }
  }
  return {T(0), T(0), T(0), T(0)};
}

// Reads the vector part only.
template <typename T>
Eigen::Quaternion<T> QuaternionExp(const Eigen::Quaternion<T>& q) {
  const T angle = q.vec().norm();
  const T factor = static_cast<double>(angle) < 1e-10 ? T(1) : std::sin(angle) / angle;
  return {std::cos(angle), q.x() * factor, q.y() * factor, q.z() * factor};
}

// From q0 at t = 0 to q1 at t = 1. Takes the longer way when their dot product is negative: negate one for the shorter.
template <typename T>
Eigen::Quaternion<T> QuaternionSlerp(const Eigen::Quaternion<T>& q0, const Eigen::Quaternion<T>& q1, T t) {
  const T dot = q0.dot(q1);
  T weight0 = 1 - t, weight1 = t;
  if (!(std::abs(static_cast<double>(dot)) > 0.99)) {
    const T angle = std::acos(dot), scale = 1 / std::sin(angle);
    weight0 = std::sin((1 - t) * angle) * scale;
    weight1 = std::sin(t * angle) * scale;
  }
  return Eigen::Quaternion<T>(q0.coeffs() * weight0 + q1.coeffs() * weight1).normalized();
}

// A smooth curve through several rotations: this is the piece from q1 to q2, between q0 and q3.
template <typename T>
Eigen::Quaternion<T> QuaternionSquad(const Eigen::Quaternion<T>& q0, const Eigen::Quaternion<T>& q1,
                                     const Eigen::Quaternion<T>& q2, const Eigen::Quaternion<T>& q3, T t) {
  using Quaternion = Eigen::Quaternion<T>;
  const auto control = [](const Quaternion& before, const Quaternion& at, const Quaternion& after) {
    const Quaternion inverse = at.inverse();
    const Quaternion sum(QuaternionLog<T>(inverse * before).coeffs() + QuaternionLog<T>(inverse * after).coeffs());
    return (at * QuaternionExp<T>(Quaternion(sum.coeffs() * T(-0.25)))).normalized();
  };
  return QuaternionSlerp<T>(QuaternionSlerp(q1, q2, t), QuaternionSlerp(control(q0, q1, q2), control(q1, q2, q3), t),
                            2 * t * (1 - t));
}

// Expects unit length; zero gives the identity.
template <typename T>
Eigen::Matrix3<T> QuaternionToRotationMatrix(const Eigen::Quaternion<T>& q) {
  return q.toRotationMatrix();
}

// `mirrored` negates the third column first, which makes a rotation of a matrix that mirrors in z.
template <typename T>
Eigen::Quaternion<T> RotationMatrixToQuaternion(Eigen::Matrix3<T> rotation, bool mirrored = false) {
  if (mirrored) rotation.col(2) *= T(-1);
  return Eigen::Quaternion<T>(rotation);
}

// Of the two quaternions the one on the reference's side, so that a series of them never jumps.
template <typename T>
Eigen::Quaternion<T> RotationMatrixToQuaternionNear(const Eigen::Matrix3<T>& rotation,
                                                    const Eigen::Quaternion<T>& reference) {
  const Eigen::Quaternion<T> q(rotation);
  return q.dot(reference) > 0 ? q : Eigen::Quaternion<T>(-q.coeffs());
}

// Some vector at a right angle to this one.
template <typename T>
Eigen::Vector3<T> PerpendicularVector(const Eigen::Vector3<T>& v) {
  if (std::abs(v.z()) < std::abs(v.x())) return {-v.y(), v.x(), T(0)};
  return {T(0), -v.z(), v.y()};
}

// Between two unit vectors, not of unit length; for opposite ones a direction at a right angle to both.
template <typename T>
Eigen::Vector3<T> DirectionHalfway(const Eigen::Vector3<T>& a, const Eigen::Vector3<T>& b) {
  constexpr T epsilon = std::numeric_limits<T>::epsilon();
  const Eigen::Vector3<T> sum = a + b;
  return sum.squaredNorm() < 5 * epsilon * epsilon ? PerpendicularVector<T>(a - b) : sum;
}

// Of all rotations that turn the unit vector a to b, the one closest to the reference. Zero when none is closest.
template <typename T>
Eigen::Quaternion<T> QuaternionBetweenNear(const Eigen::Quaternion<T>& reference, const Eigen::Vector3<T>& a,
                                           const Eigen::Vector3<T>& b) {
  const Eigen::Vector3<T> half = DirectionHalfway(a, b);
  Eigen::Quaternion<T> shortest, half_turn;
  shortest.vec() = a.cross(half);
  shortest.w() = a.dot(half);
  half_turn.vec() = half;
  half_turn.w() = 0;
  return Eigen::Quaternion<T>(reference.dot(half_turn) * half_turn.coeffs() +
                              reference.dot(shortest) * shortest.coeffs())
      .normalized();
}

// The shortest rotation from the direction of a to that of b; the identity when one of them is zero.
template <typename T>
Eigen::Matrix3<T> RotationBetween(const Eigen::Vector3<T>& a, const Eigen::Vector3<T>& b) {
  const Eigen::Vector3<T> from = a.normalized(), to = b.normalized();
  Eigen::Quaternion<T> q = QuaternionBetweenNear(Eigen::Quaternion<T>::Identity(), from, to);
  // Opposite directions: any half-turn at a right angle to them will do.
  if (q.coeffs().isZero(0)) q.vec() = from.cross(DirectionHalfway(from, to)).normalized();
  return q.toRotationMatrix();
}

}  // namespace zell
