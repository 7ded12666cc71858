// Calibrations: building one, mapping pixels one by one, and filling the undistortion tables.
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <opencv2/calib3d.hpp>

#include "calibration/FisheyeCalibration.h"
#include "calibration/KbRad4.h"
#include "calibration/UndistortionTable.h"

namespace {

// Every table logs a line, which costs as much as filling it. The loggers read this when the first one is made.
[[maybe_unused]] const int quiet = setenv("LIBVESK_LOG_LEVEL", "off", 1);

constexpr int width = 640, height = 480;
// More points than pixels: 640 x 480 gives 307,200, so a million points cover the image three
// times and then 122 and a half rows of it.
constexpr int point_count = 1'000'000;

// Cameras() and FisheyePair() repeat these numbers. Change them together, or OpenCV and the
// calibrations no longer compute the same lens and their times can't be compared.
const cv::Matx33f camera_matrix(280, 0, 318, 0, 281, 242, 0, 0, 1);
const cv::Vec4f distortion(0.05f, -0.01f, 0.002f, -0.0005f);

std::vector<kr::KbRad4::Camera> Cameras() {
  kr::KbRad4::Camera camera;
  camera.fx = 280, camera.fy = 281, camera.cx = 318, camera.cy = 242;
  camera.k1 = 0.05f, camera.k2 = -0.01f, camera.k3 = 0.002f, camera.k4 = -0.0005f;
  camera.width = width, camera.height = height;
  std::vector cameras(2, camera);
  // Both cameras have the same lens; only tx sets the second one apart. The benchmarks that map
  // points ask for camera 0.
  cameras[1].tx = -0.064f;
  return cameras;
}

std::shared_ptr<const zell::Calibration> RadialPair() {
  return std::make_shared<kr::KbRad4>(Cameras());
}

std::shared_ptr<const zell::Calibration> FisheyePair() {
  zell::FisheyeCalibration::Rig rig;
  rig.left = rig.right = {280, 281, 318, 242, {0.05f, -0.01f, 0.002f, -0.0005f}, {}};
  return std::make_shared<zell::FisheyeCalibration>(width, height, rig);
}

std::vector<cv::Point2f> Pixels() {
  std::vector<cv::Point2f> pixels;
  // Row by row, starting again at the top after the last row: point 641 is pixel (1, 1), and point
  // 307,200 is (0, 0) again.
  for (int i = 0; i < point_count; ++i) pixels.emplace_back(i % width, i / width % height);
  return pixels;
}

std::vector<cv::Point2f> Rays() {
  std::vector<cv::Point2f> rays;
  // Without a new camera matrix OpenCV returns x/z and y/z, not pixels. Since they come from
  // Pixels(), projecting them leads back into the image.
  cv::fisheye::undistortPoints(Pixels(), rays, camera_matrix, distortion);
  return rays;
}

void BuildRadialPair(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(RadialPair());
}
void BuildRadialPairAndItsMaps(benchmark::State& state) {
  for (auto _ : state) {
    // A new calibration for every iteration, so that maps which one object might keep can't make
    // later iterations cheaper. BuildRadialPair measures the construction without the maps.
    const kr::KbRad4 calibration(Cameras());
    for (uint32_t camera : {0, 1}) benchmark::DoNotOptimize(calibration.get_stereographic_maps(camera));
  }
}

void UndistortAllWithOpenCv(benchmark::State& state) {
  const std::vector<cv::Point2f> pixels = Pixels();
  std::vector<cv::Point2f> rays;
  for (auto _ : state) cv::fisheye::undistortPoints(pixels, rays, camera_matrix, distortion, cv::Matx33f::eye());
  // An iteration maps all the points, so the item rate is points per second, as in the benchmark
  // that maps them one by one.
  state.SetItemsProcessed(state.iterations() * point_count);
}
void UndistortOneByOne(benchmark::State& state, std::shared_ptr<const zell::Calibration> (*make)()) {
  const std::vector<cv::Point2f> pixels = Pixels();
  // Made before the timed loop and called through the base class, so one function serves both
  // kinds of calibration.
  const auto calibration = make();
  for (auto _ : state)
    for (const cv::Point2f& pixel : pixels) benchmark::DoNotOptimize(calibration->PixelToRectilinear(pixel, 0));
  state.SetItemsProcessed(state.iterations() * point_count);
}

void ProjectAllWithOpenCv(benchmark::State& state) {
  std::vector<cv::Point3f> rays;
  // OpenCV projects points in space, so each ray gets z = 1; the zero rotation and translation
  // below keep it in the camera's own frame.
  for (const cv::Point2f& ray : Rays()) rays.emplace_back(ray.x, ray.y, 1);
  std::vector<cv::Point2f> pixels;
  for (auto _ : state) cv::fisheye::projectPoints(rays, pixels, cv::Vec3f(), cv::Vec3f(), camera_matrix, distortion);
  state.SetItemsProcessed(state.iterations() * point_count);
}
void ProjectOneByOne(benchmark::State& state, std::shared_ptr<const zell::Calibration> (*make)()) {
  const std::vector<cv::Point2f> rays = Rays();
  const auto calibration = make();
  for (auto _ : state)
    for (const cv::Point2f& ray : rays) benchmark::DoNotOptimize(calibration->RectilinearToPixel(ray, 0));
  state.SetItemsProcessed(state.iterations() * point_count);
}

// The whole rectification map of one camera, which a table replaces.
void FillWholeMapWithOpenCv(benchmark::State& state) {
  // Declared outside the loop, so OpenCV allocates the two maps in the first iteration and
  // overwrites them in the later ones.
  cv::Mat x, y;
  for (auto _ : state)
    cv::fisheye::initUndistortRectifyMap(camera_matrix, distortion, cv::Matx33f::eye(), camera_matrix,
                                         cv::Size(width, height), CV_32FC1, x, y);
}
void FillUndistortionTables(benchmark::State& state, std::shared_ptr<const zell::Calibration> (*make)()) {
  const auto calibration = make();
  for (auto _ : state) benchmark::DoNotOptimize(GenerateUndistortionTable(calibration, true));
}

BENCHMARK(BuildRadialPairAndItsMaps)->Unit(benchmark::kMillisecond);
BENCHMARK(BuildRadialPair)->Unit(benchmark::kMicrosecond);
BENCHMARK(UndistortAllWithOpenCv)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(UndistortOneByOne, radial, RadialPair)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(UndistortOneByOne, fisheye, FisheyePair)->Unit(benchmark::kMillisecond);
BENCHMARK(ProjectAllWithOpenCv)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ProjectOneByOne, radial, RadialPair)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(ProjectOneByOne, fisheye, FisheyePair)->Unit(benchmark::kMillisecond);
BENCHMARK(FillWholeMapWithOpenCv)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(FillUndistortionTables, radial, RadialPair)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(FillUndistortionTables, fisheye, FisheyePair)->Unit(benchmark::kMicrosecond);

}  // namespace
