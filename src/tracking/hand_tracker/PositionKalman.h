// Filters a point that moves at a nearly constant velocity, and what all Kalman filters of a hand share. Positions have
// the caller's unit, times are in seconds. Nothing here checks its input or allocates.
#pragma once

#include <Eigen/Core>
#include <Eigen/LU>
#include <cmath>

#include "foundation/serialization/DescribeRecord.h"
#include "geometry/Rotations.h"

namespace zell {

// How much more a fast motion may change than a slow one.
class SpeedAdaptiveNoise {
 public:
  void set(double speed_reference, double exponent) {
    reference_pow_ = std::pow(speed_reference, 10);
    exponent_ = exponent / 10;
  }
  void restart() { smoothed_pow_ = 0; }
  // The factor of the noise at a squared speed: 1 at rest, and always without a reference.
  double factor(double squared_speed) {
    if (!(reference_pow_ > 0)) return 1;
    smoothed_pow_ = 0.5 * std::pow(squared_speed, 10) + 0.5 * smoothed_pow_;
    return std::pow(smoothed_pow_ / reference_pow_, exponent_) + 1;
  }

 private:
  double reference_pow_ = 0, exponent_ = 0;
  double smoothed_pow_ = 0;  // short bursts of speed dominate this mean
};

// Corrects an estimate by a measurement: H takes the state to what was measured, and the innovation is the difference.
template <int States, int Values>
void kalman_update(Eigen::Matrix<double, States, 1>& state, Eigen::Matrix<double, States, States>& covariance,
                   const Eigen::Matrix<double, Values, States>& h, const Eigen::Matrix<double, Values, 1>& innovation,
                   const Eigen::Matrix<double, Values, Values>& noise) {
  const Eigen::Matrix<double, States, Values> to_measured = covariance * h.transpose();
  const Eigen::Matrix<double, Values, Values> expected = h * to_measured + noise;
  const Eigen::Matrix<double, States, Values> gain = to_measured * expected.inverse();
  state += gain * innovation;
  covariance -= gain * (h * covariance);
}

template <int N>
class PositionKalman {
 public:
  using Vector = Eigen::Matrix<double, N, 1>;
  using Matrix = Eigen::Matrix<double, N, N>;
  using StateVector = Eigen::Matrix<double, 2 * N, 1>;  // position, velocity
  using StateMatrix = Eigen::Matrix<double, 2 * N, 2 * N>;

  PositionKalman() { Init(1000000, 10000, 0.75, 10, 0); }
  static const descriptor& GetDescriptor();  // state and time

  // `uncertain_time` is how long the noise would need to make the initial uncertainty. Reset must follow.
  void Init(double noise, double speed_reference, double exponent, double uncertain_time, double time) {
    time_ = damping_time_ = time;
    SetNoise(noise, speed_reference, exponent);
    speed_noise_.restart();
    const double velocity_variance = noise * uncertain_time;
    initial_covariance_.setZero();
    initial_covariance_.diagonal().template head<N>().setConstant(0.333333 * uncertain_time * uncertain_time *
                                                                  velocity_variance);
    initial_covariance_.diagonal().template tail<N>().setConstant(velocity_variance);
    rest_velocity_noise_ = velocity_variance * Matrix::Identity();
  }
  void SetNoise(double noise, double speed_reference, double exponent) {
    process_noise_ = noise;
    speed_noise_.set(speed_reference, exponent);
  }
  void Reset(const Vector& position, double time) {
    state_.template head<N>() = position;
    state_.template tail<N>().setZero();
    covariance_ = initial_covariance_;
    time_ = damping_time_ = time;
  }

  void Predict(double dt) {
    StateMatrix transition = StateMatrix::Identity();
    transition.template topRightCorner<N, N>() = dt * Matrix::Identity();
    state_ = transition * state_;
    covariance_ = transition * covariance_ * transition.transpose();
    time_ += dt;

    const double noise = speed_noise_.factor(Velocity().squaredNorm()) * process_noise_;
    const double mixed = 0.5 * dt * dt * noise;
    for (int i = 0; i < N; ++i) {
      covariance_(i, i) += 0.666666 * dt * mixed;
      covariance_(i, N + i) += mixed;
      covariance_(N + i, i) += mixed;
      covariance_(N + i, N + i) += dt * noise;
    }
  }
  void PredictTo(double time) { Predict(time - time_); }

  void UpdatePosition(const Vector& position, const Matrix& noise) { update<0>(position, noise); }
  void UpdateVelocity(const Vector& velocity, const Matrix& noise) { update<N>(velocity, noise); }
  // Pulls the velocity towards zero: the longer since the last time, the harder.
  void DampVelocity(double time, double sigma) {
    const double dt = time - damping_time_;
    if (!(dt > 0)) return;
    damping_time_ = time;
    UpdateVelocity(Vector::Zero(), sigma * sigma * process_noise_ / dt * Matrix::Identity());
  }
  void ZeroVelocityUpdate() { UpdateVelocity(Vector::Zero(), rest_velocity_noise_); }

  // Into another frame: x' = a x + translation.
  void Transform(const Matrix& a, const Vector& translation) {
    StateMatrix both = StateMatrix::Zero();
    both.template topLeftCorner<N, N>() = both.template bottomRightCorner<N, N>() = a;
    state_ = both * state_;
    state_.template head<N>() += translation;
    covariance_ = both * covariance_ * both.transpose();
  }
  void Transform(const Eigen::Matrix<double, N, N + 1>& affine) {
    Transform(affine.template leftCols<N>(), affine.col(N));
  }
  void InflateCovariance(double factor) { covariance_.diagonal() *= factor; }

  double MahalanobisDistance(const Vector& position) const {  // squared
    const Vector difference = position - Position();
    return difference.dot(PositionCovariance().partialPivLu().solve(difference));
  }
  Vector Position() const { return state_.template head<N>(); }
  Vector PositionAt(double time) const { return Position() + (time - time_) * Velocity(); }
  Vector Velocity() const { return state_.template tail<N>(); }
  Matrix PositionCovariance() const { return covariance_.template topLeftCorner<N, N>(); }
  Matrix VelocityCovariance() const { return covariance_.template bottomRightCorner<N, N>(); }
  const StateMatrix& Covariance() const { return covariance_; }
  const StateVector& State() const { return state_; }
  double Time() const { return time_; }

 private:
  template <int First>
  void update(const Vector& measured, const Matrix& noise) {
    Eigen::Matrix<double, N, 2 * N> h = Eigen::Matrix<double, N, 2 * N>::Zero();
    h.template middleCols<N>(First).setIdentity();
    kalman_update<2 * N, N>(state_, covariance_, h, measured - state_.template segment<N>(First), noise);
  }

  StateVector state_ = StateVector::Zero();
  StateMatrix covariance_ = StateMatrix::Zero();
  StateMatrix initial_covariance_;
  Matrix rest_velocity_noise_;
  double time_;          // of the state
  double damping_time_;  // of the last damping
  double process_noise_;
  SpeedAdaptiveNoise speed_noise_;
};

template <int N>
const descriptor& PositionKalman<N>::GetDescriptor() {
  static const descriptor fields{field(&PositionKalman::state_), field(&PositionKalman::time_)};
  return fields;
}

}  // namespace zell
