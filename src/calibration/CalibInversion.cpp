#include "calibration/CalibInversion.h"

#include <Eigen/QR>
#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

namespace CalibInversion {
namespace {

// The device's mapping is used as far as it keeps spreading points and stays near the image.
constexpr double least_slope = 0.25;
constexpr double largest_sensor_radius = 6;
constexpr double largest_plane_radius = 4;

constexpr int sample_count = 400;

using Coefficients = Eigen::Matrix<double, 6, 1>;

double Numerator(const Coefficients& k, double x) {
  return 1 + x * (k[0] + x * (k[1] + x * k[2]));
}
double Denominator(const Coefficients& k, double x) {
  return 1 + x * (k[3] + x * (k[4] + x * k[5]));
}

double Map(const Coefficients& k, double radius) {
  const double x = radius * radius;
  return radius * Numerator(k, x) / Denominator(k, x);
}

double MapSlope(const Coefficients& k, double radius) {
  const double x = radius * radius, denominator = Denominator(k, x);
  const double numerator_slope = k[0] + x * (2 * k[1] + x * 3 * k[2]);
  const double denominator_slope = k[3] + x * (2 * k[4] + x * 3 * k[5]);
  const double scale = Numerator(k, x) / denominator;
  return scale + 2 * x * (numerator_slope - scale * denominator_slope) / denominator;
}

Coefficients Widen(const std::array<float, 6>& coefficients) {
  return Eigen::Map<const Eigen::Matrix<float, 6, 1>>(coefficients.data()).cast<double>();
}

// The sensor radius up to which the device's mapping is used; 0 when it fails at once.
double UsableRadius(const Coefficients& radial) {
  constexpr double step = largest_sensor_radius / 1200;
  double radius = 0, mapped = 0;
  while (radius + step <= largest_sensor_radius) {
    const double next = Map(radial, radius + step);
    const bool usable = next - mapped >= least_slope * step && next <= largest_plane_radius;
    if (!usable) break;  // also for NaN
    radius += step;
    mapped = next;
  }
  return radius;
}

struct Sample {
  double from, to;  // radii
};

// Radii on the plane, seen through `projection`, and where the sensor has them: from the centre to the end of the usable
// range and denser toward the end, where fits are worst.
template <typename Projection>
std::vector<Sample> SampleInverse(const RationalSet& to_plane, Projection projection) {
  const Coefficients k = Widen(to_plane.coefficients);
  const double usable_radius = std::sqrt(to_plane.limit);
  std::vector<Sample> samples;
  for (int i = 1; i <= sample_count; ++i) {
    const double sensor = usable_radius * std::sin(std::numbers::pi / 2 * i / sample_count);
    samples.push_back({projection(Map(k, sensor)), sensor});
  }
  return samples;
}

// Least squares over the error of the mapped radius. Multiplying with the denominator makes the problem linear; each
// round divides by the denominator of the round before to take that weight out again. The last `dropped` coefficients
// of the denominator stay 0.
Coefficients FitSamples(const std::vector<Sample>& samples, int dropped) {
  constexpr int rounds = 6;
  const double unit = samples.back().from * samples.back().from;  // keeps the powers in [0, 1]
  Eigen::Matrix<double, Eigen::Dynamic, 6> system(samples.size(), 6);
  Eigen::VectorXd target(samples.size());
  Coefficients fitted = Coefficients::Zero();
  for (int round = 0; round < rounds; ++round) {
    for (size_t i = 0; i < samples.size(); ++i) {
      const auto [from, to] = samples[i];
      const double x = from * from / unit;
      const double weight = 1 / std::max(std::abs(Denominator(fitted, x)), 1e-3);
      const double numerator = weight * from, denominator = -weight * to;
      system.row(i) << numerator * x, numerator * x * x, numerator * x * x * x, denominator * x, denominator * x * x,
          denominator * x * x * x;
      target[i] = weight * (to - from);
    }
    fitted.head(6 - dropped) = system.leftCols(6 - dropped).colPivHouseholderQr().solve(target);
  }
  const double square = unit * unit, cube = square * unit;
  return fitted.cwiseQuotient(Coefficients{unit, square, cube, unit, square, cube});
}

bool HasPole(const Coefficients& fitted, const std::vector<Sample>& samples) {
  return !std::ranges::all_of(samples,
                              [&](const Sample& sample) { return Denominator(fitted, sample.from * sample.from) > 0; });
}

Coefficients FitWithoutPole(const std::vector<Sample>& samples) {
  Coefficients fitted = FitSamples(samples, 0);
  for (int dropped = 1; dropped <= 3 && HasPole(fitted, samples); ++dropped) fitted = FitSamples(samples, dropped);
  return fitted;
}

RationalSet Fit(const std::vector<Sample>& samples) {
  RationalSet set;
  Eigen::Map<Eigen::Matrix<float, 6, 1>>(set.coefficients.data()) = FitWithoutPole(samples).cast<float>();
  set.limit = static_cast<float>(samples.back().from * samples.back().from);
  return set;
}

}  // namespace

float RationalSet::Scale(float squared_radius) const {
  const auto& k = coefficients;
  const float x = std::min(squared_radius, limit);
  return (1 + x * (k[0] + x * (k[1] + x * k[2]))) / (1 + x * (k[3] + x * (k[4] + x * k[5])));
}

std::optional<Lens> Lens::FromDevice(const std::array<float, 6>& radial) {
  const double usable_radius = UsableRadius(Widen(radial));
  if (usable_radius == 0) return std::nullopt;
  return Lens{{radial, static_cast<float>(usable_radius * usable_radius)}};
}

float Lens::StereographicScale(float squared_radius) const {
  const float scale = to_plane.Scale(squared_radius);
  const float x = std::min(squared_radius, to_plane.limit);
  return scale * 2 / (1 + std::sqrt(1 + x * scale * scale));
}

float Lens::SensorRadius(float stereographic, float guess) const {
  const float last_radius = std::sqrt(to_plane.limit), last_scale = StereographicScale(to_plane.limit);
  if (stereographic >= last_radius * last_scale) return stereographic / last_scale;

  // Newton's method on the plane, kept between the radii that are known to lie on either side.
  constexpr int most_steps = 20;
  constexpr double precision = 1e-6;
  const double on_plane = 4 * stereographic / (4 - stereographic * stereographic);
  const Coefficients k = Widen(to_plane.coefficients);
  double low = 0, high = last_radius, radius = std::min(guess, last_radius);
  for (int step = 0; step < most_steps; ++step) {
    const double error = Map(k, radius) - on_plane;
    (error > 0 ? high : low) = radius;
    double next = radius - error / MapSlope(k, radius);
    if (!(next >= low && next <= high)) next = (low + high) / 2;  // also for NaN
    const double change = std::abs(next - radius);
    radius = next;
    if (change < precision) break;
  }
  return static_cast<float>(radius);
}

RationalSet Lens::FitPlaneToSensor() const {
  return Fit(SampleInverse(to_plane, [](double plane) { return plane; }));
}

RationalSet Lens::FitStereographicToSensor() const {
  return Fit(SampleInverse(to_plane, [](double plane) { return 2 * plane / (1 + std::sqrt(1 + plane * plane)); }));
}

}  // namespace CalibInversion
