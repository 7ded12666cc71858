// Filters the pose of a rigid body that moves and turns at nearly constant velocities.
#pragma once

#include <Eigen/Core>

#include "geometry/Rotations.h"
#include "tracking/hand_tracker/PositionKalman.h"

namespace zell {

// 0.5 h times the matrix that turns an angular velocity into the change of a quaternion. With h = 1 it takes rotation
// vectors to quaternions; with h = 4, transposed, differences of quaternions to rotation vectors.
Eigen::Matrix<double, 4, 3> QuaternionRateMatrix(const Eigen::Quaterniond& q, double h);
// What dt seconds at an angular velocity make of a quaternion.
Eigen::Matrix4d QuaternionTransition(const Eigen::Vector3d& angular_velocity, double dt);

// Velocities are in the world's frame, the angular one in radians per second.
class RigidKalman {
 public:
  using StateVector = Eigen::Matrix<double, 13, 1>;  // quaternion x, y, z, w; position; angular and linear velocity
  using StateMatrix = Eigen::Matrix<double, 13, 13>;
  using Vector6 = Eigen::Matrix<double, 6, 1>;
  using Matrix6 = Eigen::Matrix<double, 6, 6>;
  using Affine = Transform3x4<double>;

  static const descriptor& GetDescriptor();  // state and time

  // The rotation noise is about the body's own axes. Reset must follow.
  void Init(const Eigen::Vector3d& rotation_noise, double translation_noise, double speed_reference, double exponent,
            double uncertain_time, double time);
  void SetNoise(const Eigen::Vector3d& rotation_noise, double translation_noise, double speed_reference,
                double exponent);
  void Reset(const Eigen::Vector3d& position, const Eigen::Quaterniond& orientation, double time);
  void Reset(const Eigen::Vector3d& position, const Eigen::Matrix3d& rotation, double time);
  void Reset(const Affine& pose, double time) { Reset(pose.col(3), pose.leftCols<3>(), time); }

  void Predict(double dt);
  void PredictTo(double time) { Predict(time - time_); }

  // The noise of a pose is that of the rotation vector, then of the position.
  void UpdatePose(const Eigen::Vector3d& position, const Eigen::Quaterniond& orientation, const Matrix6& noise);
  void UpdatePose(const Eigen::Vector3d& position, const Eigen::Matrix3d& rotation, const Matrix6& noise);
  void UpdatePose(const Affine& pose, const Matrix6& noise) { UpdatePose(pose.col(3), pose.leftCols<3>(), noise); }
  void UpdateOrientation(const Eigen::Quaterniond& orientation, const Eigen::Matrix3d& noise);
  void UpdateOrientation(const Eigen::Matrix3d& rotation, const Eigen::Matrix3d& noise);
  void UpdatePosition(const Eigen::Vector3d& position, const Eigen::Matrix3d& noise);
  void UpdateAngularVelocity(const Eigen::Vector3d& velocity, const Eigen::Matrix3d& noise);
  void UpdateLinearVelocity(const Eigen::Vector3d& velocity, const Eigen::Matrix3d& noise);
  void UpdateVelocities(const Vector6& angular_and_linear, const Matrix6& noise);
  // Pulls both velocities towards zero: the longer since the last time, the harder.
  void DampVelocity(double time, double sigma);

  // Into another frame: x' = a x + translation.
  void Transform(const Eigen::Matrix3d& a, const Eigen::Vector3d& translation);
  void Transform(const Affine& affine) { Transform(affine.leftCols<3>(), affine.col(3)); }
  void InflateCovariance(double factor);
  void ProjectOrientationCovariance();  // removes the uncertainty of the quaternion's length

  Eigen::Quaterniond Orientation() const { return Eigen::Quaterniond(state_.head<4>()); }
  Eigen::Vector3d Position() const { return state_.segment<3>(4); }
  Eigen::Vector3d AngularVelocity() const { return state_.segment<3>(7); }
  Eigen::Vector3d LinearVelocity() const { return state_.segment<3>(10); }
  Eigen::Matrix3d RotationMatrix() const { return Orientation().toRotationMatrix(); }
  Affine Pose() const { return SimilarityTransform<double>(Position(), RotationMatrix(), 1); }

  Eigen::Quaterniond OrientationAt(double time) const;
  Eigen::Matrix3d RotationAt(double time) const { return OrientationAt(time).toRotationMatrix(); }
  Eigen::Vector3d PositionAt(double time) const { return Position() + (time - time_) * LinearVelocity(); }
  Affine PoseAt(double time) const { return SimilarityTransform<double>(PositionAt(time), RotationAt(time), 1); }

  Eigen::Matrix3d OrientationCovariance() const;                      // of the rotation vector
  Matrix6 PoseCovariance() const;                                     // of the rotation vector and the position
  double MahalanobisDistance(const Eigen::Vector3d& position) const;  // squared
  const StateMatrix& Covariance() const { return covariance_; }
  const StateVector& State() const { return state_; }
  double Time() const { return time_; }

 private:
  Eigen::Matrix<double, 6, 13> pose_measurement() const;
  template <int Values>
  void update(const Eigen::Matrix<double, Values, 13>& h, const Eigen::Matrix<double, Values, 1>& innovation,
              const Eigen::Matrix<double, Values, Values>& noise);
  template <int First, int Values>
  void update_block(const Eigen::Matrix<double, Values, 1>& measured,
                    const Eigen::Matrix<double, Values, Values>& noise);

  StateVector state_ = StateVector::Zero();
  StateMatrix covariance_ = StateMatrix::Zero();
  StateMatrix initial_covariance_ = StateMatrix::Zero();  // its rotations are about the body's axes
  double time_ = 0;                                       // of the state
  double damping_time_ = 0;                               // of the last damping
  double translation_noise_ = 0;
  Eigen::Vector3d rotation_noise_ = Eigen::Vector3d::Zero();
  SpeedAdaptiveNoise speed_noise_;
};

}  // namespace zell
