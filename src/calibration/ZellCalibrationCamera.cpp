// The lens mappings of one camera of the legacy stereo model.
#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "calibration/ZellCalibration.h"

namespace {

cv::Point2f TangentialShift(const float (&tangential)[2], cv::Point2f point) {
  const float square = point.dot(point), product = point.x * point.y;
  return {2 * tangential[0] * product + tangential[1] * (square + 2 * point.x * point.x),
          tangential[0] * (square + 2 * point.y * point.y) + 2 * tangential[1] * product};
}

cv::Point2f Apply(const Eigen::Matrix3f& projection, cv::Point2f point) {
  const Eigen::Vector3f result = projection * Eigen::Vector3f(point.x, point.y, 1);
  return {result.x() / result.z(), result.y() / result.z()};
}

}  // namespace

void ZellCalibration::Camera::SetUp(double x_offset) {
  const ExtrinsicCalibration& extrinsics = stored.extrinsics;
  // The Cayley transform turns half the rotation vector into a rotation.
  const Eigen::Vector3d half =
      Eigen::Vector3d(-extrinsics.rotation[0], extrinsics.rotation[1], -extrinsics.rotation[2]) / 2;
  Eigen::Matrix3d cross;
  cross << 0, -half.z(), half.y(),  //
      half.z(), 0, -half.x(),       //
      -half.y(), half.x(), 0;
  const Eigen::Matrix3d identity = Eigen::Matrix3d::Identity();
  const Eigen::Matrix3d rotation = (identity - cross).inverse() * (identity + cross);

  const double f = extrinsics.f == 0 ? 1 : extrinsics.f;
  Eigen::Matrix3d shift = identity;
  shift(0, 2) = -(extrinsics.x0 + x_offset) / f;
  shift(1, 2) = -extrinsics.y0 / f;
  to_stereographic = (rotation * shift).cast<float>();
  from_stereographic = (rotation * shift).inverse().cast<float>();
  inverse_f = 1 / stored.intrinsics.f;
}

void ZellCalibration::Camera::FitInverse() {
  const std::array<float, 6> radial = std::to_array(stored.intrinsics.radial);
  const bool bent = std::ranges::any_of(radial, [](float value) { return value != 0; });
  if (const auto bent_lens = bent ? CalibInversion::Lens::FromDevice(radial) : std::nullopt) {
    lens = *bent_lens;
    reported = lens.FitPlaneToSensor();
    stereographic_to_sensor = lens.FitStereographicToSensor();
    return;
  }
  lens = {};
  reported = lens.to_plane;
  stereographic_to_sensor = {{0, 0, 0, -0.25f, 0, 0}, 3.99f};  // exact
}

cv::Point2f ZellCalibration::Camera::SensorToStereographic(cv::Point2f sensor) const {
  const cv::Point2f offset(stored.intrinsics.offset[0], stored.intrinsics.offset[1]);
  cv::Point2f point = (sensor - offset) * inverse_f;
  point += TangentialShift(stored.intrinsics.tangential, point);
  return Apply(to_stereographic, point * lens.StereographicScale(point.dot(point)));
}

cv::Point2f ZellCalibration::Camera::StereographicToSensor(cv::Point2f point) const {
  // The fitted inverse is up to some pixels off for a strongly bent lens, so it serves as a first guess only.
  const cv::Point2f mapped = Apply(from_stereographic, point);
  const float distance = std::hypot(mapped.x, mapped.y);
  cv::Point2f target = mapped * stereographic_to_sensor.Scale(mapped.dot(mapped));
  if (distance > 0)
    target = mapped * (lens.SensorRadius(distance, std::hypot(target.x, target.y)) / distance);

  // The point whose tangential shift leads to the target. The shift is small, so each step gains a digit or more.
  constexpr int steps = 6;
  cv::Point2f source = target;
  for (int step = 0; step < steps; ++step) source = target - TangentialShift(stored.intrinsics.tangential, source);
  return source * stored.intrinsics.f + cv::Point2f(stored.intrinsics.offset[0], stored.intrinsics.offset[1]);
}
