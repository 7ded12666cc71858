// Small geometry, roots, curves and checks in single and double precision.
#pragma once

#include <Eigen/Core>
#include <Eigen/Geometry>
#include <Eigen/LU>
#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>
#include <optional>
#include <type_traits>
#include <unsupported/Eigen/SpecialFunctions>
#include <vector>

namespace zell {

template <typename T>
constexpr T parallel_tolerance = std::is_same_v<T, float> ? T(1e-6) : T(1e-10);

// The part of b along a, and the rest of it.
template <typename T>
Eigen::Vector3<T> ProjectOnto(const Eigen::Vector3<T>& a, const Eigen::Vector3<T>& b) {
  return a * (a.dot(b) / a.squaredNorm());
}
template <typename T>
Eigen::Vector3<T> RejectFrom(const Eigen::Vector3<T>& a, const Eigen::Vector3<T>& b) {
  return b - ProjectOnto(a, b);
}

template <typename T>
struct Circle {
  T radius;
  Eigen::Vector3<T> centre, normal;  // the normal has unit length
};

// The circle through three points; none when they lie on a line.
template <typename T>
std::optional<Circle<T>> Circumcircle(const Eigen::Vector3<T>& p0, const Eigen::Vector3<T>& p1,
                                      const Eigen::Vector3<T>& p2) {
  const Eigen::Vector3<T> first = p0 - p1, second = p1 - p2, normal = first.cross(second);
  if (normal.squaredNorm() < std::numeric_limits<T>::epsilon()) return std::nullopt;
  Eigen::Matrix3<T> planes;
  planes << normal.transpose(), first.transpose(), second.transpose();
  const Eigen::Vector3<T> offsets(normal.dot(p1), (p0.squaredNorm() - p1.squaredNorm()) / 2,
                                  (p1.squaredNorm() - p2.squaredNorm()) / 2);
  const Eigen::Vector3<T> centre = planes.inverse() * offsets;
  return Circle<T>{(p0 - centre).norm(), centre, normal.normalized()};
}

// Long vectors must be closer to parallel than short ones.
template <typename T>
bool AreParallel(const Eigen::Vector3<T>& a, const Eigen::Vector3<T>& b) {
  return a.cross(b).norm() < parallel_tolerance<T>;
}

// Clockwise, or with `flip` counter-clockwise.
template <typename T>
Eigen::Vector2<T> Perpendicular2D(const Eigen::Vector2<T>& v, bool flip) {
  return flip ? Eigen::Vector2<T>(-v.y(), v.x()) : Eigen::Vector2<T>(v.y(), -v.x());
}

// The real roots of a x^2 + b x + c from `low` to `high`, a double one twice. Without any: the place of the extremum,
// when that is asked for.
template <typename T>
std::vector<T> QuadraticRootsInRange(const Eigen::Vector3<T>& abc, bool vertex_if_no_root, T low, T high) {
  const T a = abc[0], b = abc[1], discriminant = b * b - 4 * a * abc[2];
  std::vector<T> roots;
  const auto add = [&](T x) {
    if (low <= x && x <= high) roots.push_back(x);
  };
  if (discriminant < 0) {
    if (vertex_if_no_root) add(-b / (2 * a));
  } else {
    add(-(b + std::sqrt(discriminant)) / (2 * a));
    add((std::sqrt(discriminant) - b) / (2 * a));
  }
  return roots;
}

// One value of each list, so that they lie as close together as possible. Tries all combinations; the first of equally
// good ones wins. Empty when a list is.
template <typename T>
std::vector<T> SmallestSpreadCombination(const std::vector<std::vector<T>>& lists) {
  if (lists.empty() || std::any_of(lists.begin(), lists.end(), [](const auto& list) { return list.empty(); }))
    return {};
  std::vector<size_t> chosen(lists.size(), 0);
  std::vector<T> values(lists.size()), best;
  T smallest{};
  while (true) {
    for (size_t i = 0; i < lists.size(); ++i) values[i] = lists[i][chosen[i]];
    const auto [least, greatest] = std::minmax_element(values.begin(), values.end());
    if (best.empty() || *greatest - *least < smallest) {
      smallest = *greatest - *least;
      best = values;
    }
    // Counts on like an odometer, the last list fastest.
    size_t wheel = lists.size();
    while (wheel > 0 && ++chosen[wheel - 1] == lists[wheel - 1].size()) chosen[--wheel] = 0;
    if (wheel == 0) return best;
  }
}

// Hue in degrees, the rest from 0 to 1.
template <typename T>
struct Hsv {
  T h, s, v;
};
template <typename T>
struct Rgb {
  T r, g, b;
};

template <typename T>
Hsv<T> RgbToHsv(T r, T g, T b) {
  const T v = std::max({r, g, b}), range = v - std::min({r, g, b});
  if (v <= 0 || range == 0) return {0, 0, v};
  const T sector = r >= v ? (g - b) / range : g >= v ? (b - r) / range + 2 : (r - g) / range + 4;
  const T hue = 60 * sector;
  return {hue < 0 ? hue + 360 : hue, range / v, v};
}

template <typename T>
Rgb<T> HsvToRgb(T h, T s, T v) {
  if (s <= 0) return {v, v, v};
  const T p = (1 - s) * v;
  if (!(h < 360)) return {v, p, p};
  const T sector = std::trunc(h / 60), part = h / 60 - sector;
  const T falling = (1 - s * part) * v, rising = (1 - s * (1 - part)) * v;
  switch (static_cast<int>(std::max(sector, T(-1)))) {
    case 0:
      return {v, rising, p};
    case 1:
      return {falling, v, p};
    case 2:
      return {p, v, rising};
    case 3:
      return {p, falling, v};
    case 4:
      return {rising, p, v};
    default:
      return {v, p, falling};
  }
}

// Gamma(s, z)
template <typename T>
T UpperIncompleteGamma(T z, T s) {
  return Eigen::numext::igammac(s, z) * std::tgamma(s);
}

// How likely the sum of k squared normal values is at most x.
template <typename T>
T ChiSquareCdf(T x, T k) {
  return x <= 0 ? T(0) : 1 - Eigen::numext::igammac(k / 2, x / 2);
}

// From 0 at 0 to 1 at 1, flat at both ends.
template <typename T>
T Smootherstep(T x) {
  return x * x * x * (x * (6 * x - 15) + 10);
}

// From 1 at 0 down to 0 at 1.
template <typename T>
T TricubeWeight(T x) {
  return std::pow(1 - std::pow(std::clamp(x, T(0), T(1)), 3), 3);
}

// The lower limit wins when they cross; a NaN stays one.
template <typename T>
T Clamp(T x, T low, T high) {
  return x <= low ? low : x >= high ? high : x;
}

template <typename T>
T Sign(T x) {
  return static_cast<T>((x > 0) - (x < 0));
}

template <typename T>
T DegToRad(T degrees) {
  return degrees * static_cast<T>(std::numbers::pi / 180);
}
template <typename T>
T RadToDeg(T radians) {
  return radians * static_cast<T>(180 / std::numbers::pi);
}

template <typename T>
bool IsFinite(T x) {
  return std::isfinite(x);
}
template <typename T>
bool IsNearOne(T x) {
  return std::abs(1 - x) < parallel_tolerance<T>;
}

template <typename T>
using MatrixOf = Eigen::Matrix<T, Eigen::Dynamic, Eigen::Dynamic>;

template <typename T>
bool AllFinite(const MatrixOf<T>& m) {
  return m.allFinite();
}
template <typename T>
bool IsUnitVector(const MatrixOf<T>& m) {
  return m.size() > 0 && std::abs(1 - m.squaredNorm()) < (std::is_same_v<T, float> ? T(1e-5) : T(1e-10));
}
template <typename T>
bool HasNaN(const Eigen::Vector3<T>& v) {
  return v.hasNaN();
}

}  // namespace zell
