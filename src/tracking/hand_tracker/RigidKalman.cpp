/*
 * Keeps a state of 13 numbers and its covariance, moves both through time and corrects them with
 * measurements. Init prepares the noise and the starting covariance, and Reset puts them to use
 * with a first pose. After that, Predict brings the state to the time of a measurement, and the
 * updates, which share one Kalman step, compare the two. The quaternion has four numbers but only
 * three degrees of freedom, so that QuaternionRateMatrix converts between it and rotation vectors
 * throughout.
 */
#include "tracking/hand_tracker/RigidKalman.h"

#include <algorithm>
#include <cmath>

namespace zell {

using Eigen::Matrix3d;
using Eigen::Matrix4d;
using Eigen::Quaterniond;
using Eigen::Vector3d;
using Eigen::Vector4d;

Eigen::Matrix<double, 4, 3> QuaternionRateMatrix(const Quaterniond& q, double h) {
  // For a unit quaternion the columns are unit vectors at right angles to it and to each other, so
  // that the transpose undoes the matrix. At the identity, h = 1 takes the rotation vector (0.2,
  // 0, 0) to (0.1, 0, 0, 0), and h = 4, transposed, takes it back.
  const Eigen::Matrix<double, 4, 3> rate{
      {q.w(), q.z(), -q.y()}, {-q.z(), q.w(), q.x()}, {q.y(), -q.x(), q.w()}, {-q.x(), -q.y(), -q.z()}};
  return 0.5 * h * rate;
}

Matrix4d QuaternionTransition(const Vector3d& angular_velocity, double dt) {
  const double speed = angular_velocity.norm(), half_angle = 0.5 * dt * speed;
  Matrix4d turn;
  // The square of this matrix is minus the squared speed times the identity, which reduces its
  // exponential to the cosine and sine below.
  turn << SkewSymmetricMatrix(angular_velocity), angular_velocity, -angular_velocity.transpose(), 0;
  // The small numbers lead to the limit for a body at rest.
  return std::cos(half_angle) * Matrix4d::Identity() + (std::sin(half_angle) + 5e-7 * dt) / (speed + 1e-6) * turn;
}

const descriptor& RigidKalman::GetDescriptor() {
  static const descriptor fields{field(&RigidKalman::state_), field(&RigidKalman::time_)};
  return fields;
}

void RigidKalman::Init(const Vector3d& rotation_noise, double translation_noise, double speed_reference,
                       double exponent, double uncertain_time, double time) {
  time_ = damping_time_ = time;
  SetNoise(rotation_noise, translation_noise, speed_reference, exponent);
  speed_noise_.restart();
  // What the velocity noise adds up to over the uncertain time: with 3 seconds, about 9 times the
  // noise for the pose and 3 times for the velocities.
  const double cube = 0.333333 * std::pow(uncertain_time, 3);
  const Vector3d translation = Vector3d::Constant(translation_noise);
  initial_covariance_.setZero();
  // The zero fills the fourth place of the quaternion, because the rotation needs only three until
  // Reset spreads it over all four.
  initial_covariance_.diagonal() << cube * rotation_noise, 0, cube * translation, uncertain_time * rotation_noise,
      uncertain_time * translation;
}

void RigidKalman::SetNoise(const Vector3d& rotation_noise, double translation_noise, double speed_reference,
                           double exponent) {
  rotation_noise_ = rotation_noise;
  translation_noise_ = translation_noise;
  speed_noise_.set(speed_reference, exponent);
}

void RigidKalman::Reset(const Vector3d& position, const Quaterniond& orientation, double time) {
  state_ << orientation.coeffs(), position, Vector3d::Zero(), Vector3d::Zero();
  time_ = damping_time_ = time;
  covariance_ = initial_covariance_;
  // Reads the new state, so the state must be set first. The blocks for the position and linear
  // velocity need no turning, as their noise is the same in all directions.
  const Matrix3d rotation = RotationMatrix();
  covariance_.block<3, 3>(7, 7) = rotation * initial_covariance_.block<3, 3>(7, 7) * rotation.transpose();
  const Eigen::Matrix<double, 4, 3> to_quaternion = QuaternionRateMatrix(orientation, 1) * rotation;
  covariance_.topLeftCorner<4, 4>() =
      to_quaternion * initial_covariance_.topLeftCorner<3, 3>() * to_quaternion.transpose();
}

void RigidKalman::Reset(const Vector3d& position, const Matrix3d& rotation, double time) {
  Reset(position, RotationMatrixToQuaternionNear(rotation, Quaterniond::Identity()), time);
}

// dt must not be negative, since the noise below grows with it and would then take variance away.
void RigidKalman::Predict(double dt) {
  const Eigen::Matrix<double, 4, 3> turned = QuaternionRateMatrix(Orientation(), dt);
  StateMatrix transition = StateMatrix::Identity();
  transition.topLeftCorner<4, 4>() = QuaternionTransition(AngularVelocity(), dt);
  transition.block<3, 3>(4, 10) = dt * Matrix3d::Identity();
  // The angular velocity moves the quaternion already through the transition of the quaternion itself.
  state_ = transition * state_;
  // The covariance does need this coupling: through it, later measurements of the orientation also
  // correct the angular velocity.
  transition.block<4, 3>(0, 7) = turned;
  covariance_ = transition * covariance_ * transition.transpose();
  time_ += dt;

  // An angular speed counts as that of a point 50 units away.
  const double factor = speed_noise_.factor(2500 * AngularVelocity().squaredNorm() + LinearVelocity().squaredNorm());
  const Matrix3d rotation = RotationMatrix();
  const Matrix3d angular = dt * std::min(factor, 10.0) * rotation * rotation_noise_.asDiagonal() * rotation.transpose();
  // Noise in the velocity grows with dt, its covariance with the pose with dt squared / 2, and the
  // pose's own with dt cubed / 3. `turned` and `angular` each bring a dt already.
  covariance_.topLeftCorner<4, 4>() += 0.333333 * turned * angular * turned.transpose();
  covariance_.block<4, 3>(0, 7) += 0.5 * turned * angular;
  covariance_.block<3, 4>(7, 0) += 0.5 * angular * turned.transpose();
  covariance_.block<3, 3>(7, 7) += angular;

  const double linear = factor * translation_noise_, mixed = 0.5 * dt * dt * linear;
  for (int i = 4; i < 7; ++i) {
    // The same growth for the position: with dt = 0.1 and linear = 1, this adds 0.000333 here,
    // 0.005 to the mixed terms and 0.1 to the velocity.
    covariance_(i, i) += 0.666666 * dt * mixed;
    covariance_(i, i + 6) += mixed;
    covariance_(i + 6, i) += mixed;
    covariance_(i + 6, i + 6) += dt * linear;
  }
}

Eigen::Matrix<double, 6, 13> RigidKalman::pose_measurement() const {
  Eigen::Matrix<double, 6, 13> h = Eigen::Matrix<double, 6, 13>::Zero();
  // Depends on the current orientation, so it has to be made anew for each update. It takes the
  // quaternion itself to zero, so that an error in length alone isn't seen as a rotation.
  h.topLeftCorner<3, 4>() = QuaternionRateMatrix(Orientation(), 4).transpose();
  h.block<3, 3>(3, 4).setIdentity();
  return h;
}

template <int Values>
void RigidKalman::update(const Eigen::Matrix<double, Values, 13>& h, const Eigen::Matrix<double, Values, 1>& innovation,
                         const Eigen::Matrix<double, Values, Values>& noise) {
  kalman_update<13, Values>(state_, covariance_, h, innovation, noise);
  // The correction treats the four numbers as independent and changes their length, while the
  // rotation formulas count on a unit quaternion.
  state_.head<4>().normalize();
}

// First is the place in the state: 4 for the position, 7 for the angular and 10 for the linear
// velocity. Six values from 7 cover both velocities.
template <int First, int Values>
void RigidKalman::update_block(const Eigen::Matrix<double, Values, 1>& measured,
                               const Eigen::Matrix<double, Values, Values>& noise) {
  Eigen::Matrix<double, Values, 13> h = Eigen::Matrix<double, Values, 13>::Zero();
  h.template middleCols<Values>(First).setIdentity();
  update<Values>(h, measured - state_.segment<Values>(First), noise);
}

void RigidKalman::UpdatePose(const Vector3d& position, const Quaterniond& orientation, const Matrix6& noise) {
  const Eigen::Matrix<double, 6, 13> h = pose_measurement();
  Vector6 innovation;
  // Of q and -q, which are the same rotation, the caller must pass the one near the state; the
  // other would reverse the correction.
  innovation << h.topLeftCorner<3, 4>() * (orientation.coeffs() - state_.head<4>()), position - Position();
  update<6>(h, innovation, noise);
}

void RigidKalman::UpdatePose(const Vector3d& position, const Matrix3d& rotation, const Matrix6& noise) {
  UpdatePose(position, RotationMatrixToQuaternionNear(rotation, Orientation()), noise);
}

void RigidKalman::UpdateOrientation(const Quaterniond& orientation, const Matrix3d& noise) {
  const Eigen::Matrix<double, 3, 13> h = pose_measurement().topRows<3>();
  update<3>(h, h.leftCols<4>() * (orientation.coeffs() - state_.head<4>()), noise);
}

void RigidKalman::UpdateOrientation(const Matrix3d& rotation, const Matrix3d& noise) {
  UpdateOrientation(RotationMatrixToQuaternionNear(rotation, Orientation()), noise);
}

void RigidKalman::UpdatePosition(const Vector3d& position, const Matrix3d& noise) {
  update_block<4, 3>(position, noise);
}

void RigidKalman::UpdateAngularVelocity(const Vector3d& velocity, const Matrix3d& noise) {
  update_block<7, 3>(velocity, noise);
}

void RigidKalman::UpdateLinearVelocity(const Vector3d& velocity, const Matrix3d& noise) {
  update_block<10, 3>(velocity, noise);
}

void RigidKalman::UpdateVelocities(const Vector6& angular_and_linear, const Matrix6& noise) {
  update_block<7, 6>(angular_and_linear, noise);
}

void RigidKalman::DampVelocity(double time, double sigma) {
  const double dt = time - damping_time_;
  // Also returns when the time isn't a number, and keeps the division below from meeting zero.
  if (!(dt > 0)) return;
  damping_time_ = time;
  // The zero velocities count as measurements whose noise shrinks as the gap grows: with sigma =
  // 1, 100 times the process noise after 0.01 seconds but 10 times after 0.1.
  const double part = sigma * sigma / dt;
  const Matrix3d rotation = RotationMatrix();
  UpdateAngularVelocity(Vector3d::Zero(), part * rotation * rotation_noise_.asDiagonal() * rotation.transpose());
  UpdateLinearVelocity(Vector3d::Zero(), part * translation_noise_ * Matrix3d::Identity());
}

void RigidKalman::Transform(const Matrix3d& a, const Vector3d& translation) {
  StateMatrix all = StateMatrix::Identity();
  for (int i = 4; i < 13; i += 3) all.block<3, 3>(i, i) = a;
  covariance_ = all * covariance_ * all.transpose();
  const Quaterniond orientation = RotationMatrixToQuaternionNear<double>(a * RotationMatrix(), Orientation());
  state_ = all * state_;
  state_.head<4>() = orientation.coeffs();
  // Comes after the turn, and moves the position alone: a fixed shift changes neither the
  // velocities nor any uncertainty.
  state_.segment<3>(4) += translation;
}

void RigidKalman::InflateCovariance(double factor) {
  Matrix3d orientation = OrientationCovariance();
  // Only the variances grow, which weakens the correlations: variances 4 and 1 with covariance 1
  // become 8 and 2 at factor 2, and the correlation falls from 0.5 to 0.25.
  orientation.diagonal() *= factor;
  const Eigen::Matrix<double, 4, 3> to_quaternion = QuaternionRateMatrix(Orientation(), 1);
  covariance_.topLeftCorner<4, 4>() = to_quaternion * orientation * to_quaternion.transpose();
  covariance_.diagonal().tail<9>() *= factor;
}

void RigidKalman::ProjectOrientationCovariance() {
  const Eigen::Matrix<double, 4, 3> rate = QuaternionRateMatrix(Orientation(), 2);
  StateMatrix projection = StateMatrix::Identity();
  // With h = 2 the columns have unit length, so this product keeps what is at right angles to the
  // quaternion and drops what lies along it.
  projection.topLeftCorner<4, 4>() = rate * rate.transpose();
  covariance_ = projection * covariance_ * projection.transpose();
}

Quaterniond RigidKalman::OrientationAt(double time) const {
  return Quaterniond(Vector4d(QuaternionTransition(AngularVelocity(), time - time_) * state_.head<4>()));
}

Matrix3d RigidKalman::OrientationCovariance() const {
  return PoseCovariance().topLeftCorner<3, 3>();
}

RigidKalman::Matrix6 RigidKalman::PoseCovariance() const {
  const Eigen::Matrix<double, 6, 13> h = pose_measurement();
  return h * covariance_ * h.transpose();
}

double RigidKalman::MahalanobisDistance(const Vector3d& position) const {
  const Vector3d difference = position - Position();
  const Matrix3d covariance = covariance_.block<3, 3>(4, 4);
  // Uses the state's uncertainty alone, without any measurement noise. With variance 4 in each
  // direction and no covariances, a point 6 units away gives 36 / 4 = 9.
  return difference.dot(covariance.partialPivLu().solve(difference));
}

}  // namespace zell
