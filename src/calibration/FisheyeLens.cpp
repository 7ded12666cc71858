/*
 * Maps single points between rays and pixels of a fisheye lens. Project bends the ray's angle off
 * the axis with a polynomial and applies the intrinsics; Undistort removes the intrinsics, inverts
 * the polynomial by iteration and turns the resulting ray.
 */
#include "calibration/FisheyeLens.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>

namespace zell {
namespace {

// The polynomial that bends an angle off the axis, and its slope.
double Bend(const FisheyeLens& lens, double angle) {
  const double square = angle * angle;
  return angle * (1 + square * (lens.k1 + square * (lens.k2 + square * (lens.k3 + square * lens.k4))));
}
// The derivative of Bend term by term: k1 times angle cubed gives 3 * k1 * square, and so on up to
// the factor 9 for k4.
double BendSlope(const FisheyeLens& lens, double angle) {
  const double square = angle * angle;
  return 1 + square * (3 * lens.k1 + square * (5 * lens.k2 + square * (7 * lens.k3 + square * 9 * lens.k4)));
}

// Newton's method, as far as OpenCV takes it.
std::optional<double> Unbend(const FisheyeLens& lens, double bent) {
  constexpr int most_steps = 10;
  constexpr double precision = 1e-8;
  double angle = bent;
  for (int step = 0; step < most_steps; ++step) {
    const double correction = (Bend(lens, angle) - bent) / BendSlope(lens, angle);
    angle -= correction;
    // A negative solution is refused, as it would put the ray on the opposite side of the axis.
    if (std::abs(correction) < precision) return angle < 0 ? std::nullopt : std::optional(angle);
  }
  return std::nullopt;
}

// Dividing by z afterwards brings the turned ray back to the form (x/z, y/z).
Eigen::Vector2d Turn(const Eigen::Matrix3f& rotation, double x, double y) {
  return (rotation.cast<double>() * Eigen::Vector3d(x, y, 1)).hnormalized();
}

cv::Point2f ToPoint(const Eigen::Vector2d& point) {
  return {static_cast<float>(point.x()), static_cast<float>(point.y())};
}

}  // namespace

cv::Point2f FisheyeLens::Project(cv::Point2f ray) const {
  const double radius = std::hypot(double{ray.x}, double{ray.y});
  const double scale = radius == 0 ? 1 : Bend(*this, std::atan(radius)) / radius;  // on the axis the two meet
  const double x = ray.x * scale, y = ray.y * scale;
  return {static_cast<float>(fx * (x + skew * y) + cx), static_cast<float>(fy * y + cy)};
}

cv::Point2f FisheyeLens::Undistort(cv::Point2f pixel, const Eigen::Matrix3f& rotation) const {
  const double x = (double{pixel.x} - cx) / fx, y = (double{pixel.y} - cy) / fy;
  const double bent = std::min(std::hypot(x, y), std::numbers::pi / 2);
  // So close to the axis the division by bent below would break down, so the axis itself is
  // turned.
  if (bent < 1e-8) return TurnRay(rotation, {0, 0});
  const std::optional<double> angle = Unbend(*this, bent);
  if (!angle) return {-1e6f, -1e6f};
  // Without distortion and with bent = 1, the angle is 1 and the scale tan(1), about 1.557.
  const double scale = std::tan(*angle) / bent;
  return ToPoint(Turn(rotation, x * scale, y * scale));
}

cv::Point2f TurnRay(const Eigen::Matrix3f& rotation, cv::Point2f ray) {
  return ToPoint(Turn(rotation, ray.x, ray.y));
}

}  // namespace zell
