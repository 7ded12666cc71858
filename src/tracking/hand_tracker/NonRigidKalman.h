// Filters a whole hand: its pose as a rigid body, and its joints within the hand.
#pragma once

#include <Eigen/Core>
#include <array>

#include "tracking/hand_tracker/PositionKalman.h"
#include "tracking/hand_tracker/RigidKalman.h"

namespace zell {

// [a, t] takes x to a x + t.
template <typename T>
Transform3x4<T> InvertAffine(const Transform3x4<T>& affine) {
  const Eigen::Matrix3<T> inverse = affine.template leftCols<3>().inverse();
  return SimilarityTransform<T>(-inverse * affine.col(3), inverse, 1);
}

// Applies the second one first.
template <typename T>
Transform3x4<T> ComposeAffine(const Transform3x4<T>& first, const Transform3x4<T>& second) {
  return SimilarityTransform<T>(first * second.col(3).homogeneous(),
                                first.template leftCols<3>() * second.template leftCols<3>(), 1);
}

// A plain value without memory elsewhere. Joints come in and go out in the world's frame; their filters work in that of
// the hand, so that they see only how the fingers move.
template <int Joints>
class NonRigidKalman : public RigidKalman {
 public:
  using Points = std::array<Eigen::Vector3f, Joints>;
  using Noises = std::array<Eigen::Matrix3d, Joints>;

  NonRigidKalman(const Eigen::Vector3d& rotation_noise, double rigid_noise, double joint_noise, double speed_reference,
                 double exponent, double uncertain_time, double time);
  static const descriptor& GetDescriptor();

  void SetNoise(const Eigen::Vector3d& rotation_noise, double rigid_noise, double joint_noise, double speed_reference,
                double exponent);
  void Reset(const Eigen::Vector3d& position, const Eigen::Quaterniond& orientation, const Points& points, double time);
  void Reset(const Eigen::Vector3d& position, const Eigen::Matrix3d& rotation, const Points& points, double time);
  void Reset(const Affine& pose, const Points& points, double time);

  void Predict(double dt);
  void PredictTo(double time);
  void DampVelocity(double time, double sigma);
  // The joints count from the measured pose, not from the filtered one.
  void Update(const Affine& pose, const Matrix6& pose_noise, const Points& points, const Noises& noises);
  // The first argument is the change of the angular and the linear velocity.
  void UpdateVelocities(const Vector6& change, const Matrix6& noise, const Points& velocities, const Noises& noises);
  void Transform(const Eigen::Matrix3d& a, const Eigen::Vector3d& translation);
  void Transform(const Affine& affine) { Transform(affine.template leftCols<3>(), affine.col(3)); }

  const PositionKalman<3>& Joint(int index) const { return joints_[index]; }
  PositionKalman<3>& Joint(int index) { return joints_[index]; }
  RigidKalman& Rigid() { return *this; }
  const RigidKalman& Rigid() const { return *this; }

  void JointPositions(Points& points) const;
  void JointPositionsAt(Points& points, double time) const;
  // Between the world and places relative to each joint.
  void JointsToWorld(Points& points) const;
  void WorldToJointResiduals(Points& points) const;
  void JointFrameToWorld(int index, Transform3x4<float>& frame) const;
  void WorldToJointFrame(int index, Transform3x4<float>& frame) const;

 private:
  std::array<PositionKalman<3>, Joints> joints_;
};

extern template class NonRigidKalman<28>;

}  // namespace zell
