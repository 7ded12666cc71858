/*
 * Searches camera images for AprilTag markers on a worker thread and calls back with their poses.
 * The thread first loads the marker family, then takes events from input_ one by one. process()
 * picks the frames and the region to search, detect() runs the library on it, and locate() undoes
 * the lens distortion, drops doubtful detections and has estimate_pose() bring the rest into
 * camera 0's frame. What one frame shows decides through region_ where the next is searched, so
 * the order of frames matters.
 */
#include "tracking/fiducial/TrackerImpl.h"

#include <apriltag/apriltag_pose.h>

#include <Eigen/Geometry>
#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <cmath>
#include <cstdlib>
#include <exception>
#include <iterator>
#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>
#include <utility>

#include "foundation/log/Logger.h"
#include "foundation/metrics/ScopeProfiler.h"

namespace kr::fiducial {
namespace {

using Clock = std::chrono::steady_clock;
using RowMajor3d = Eigen::Matrix<double, 3, 3, Eigen::RowMajor>;
using Matrix = std::unique_ptr<matd_t, void (*)(void*)>;  // one block of memory

constexpr float kSurestMargin = 40;  // of a detection, in grey levels
constexpr double kLargestError = 0.00001;

// The thread's profile is due once a second in the whole process.
std::atomic<Clock::time_point> last_profiler_report{Clock::time_point{}};

void report_profile() {
  const Clock::time_point now = Clock::now();
  if (now - last_profiler_report.load() <= std::chrono::seconds(1)) return;
  ScopeProfiler::instance().Report();
  last_profiler_report = now;
}

// A setting out of range is moved to the nearest bound instead of refused: 64 threads become 16.
auto make_detector(const TrackerSettings& settings) {
  std::unique_ptr<apriltag_detector, void (*)(apriltag_detector*)> detector(apriltag_detector_create(),
                                                                            apriltag_detector_destroy);
  detector->nthreads = std::clamp(settings.threads, 1, 16);
  detector->quad_decimate = std::clamp(settings.decimate, 0.0f, 8.0f);
  detector->quad_sigma = std::clamp(settings.sigma, 0.0f, 1.0f);
  detector->refine_edges = true;
  detector->decode_sharpening = std::clamp(settings.sharpening, 0.0, 1.0);
  detector->debug = false;
  return detector;
}

// Focal lengths and centre are in pixels and grow with the image. The distortion coefficients work
// on angles and stay as they are.
void double_size(KbRad4::Camera& camera) {
  for (float* value : {&camera.fx, &camera.fy, &camera.cx, &camera.cy}) *value *= 2;
}

// Moves a pixel to where it would be without the distortion of the lens.
void undistort(double (&point)[2], const KbRad4::Camera& camera) {
  const cv::Matx33f matrix(camera.fx, 0, camera.cx, 0, camera.fy, camera.cy, 0, 0, 1);
  const cv::Vec4f distortion(camera.k1, camera.k2, camera.k3, camera.k4);
  std::array<cv::Point2d, 1> pixel{cv::Point2d(point[0], point[1])};
  // The matrix is given again as the last argument so that the result is in pixels; without it the
  // points would come back normalised.
  cv::fisheye::undistortPoints(pixel, pixel, matrix, distortion, cv::noArray(), matrix);
  point[0] = pixel[0].x;
  point[1] = pixel[0].y;
}

void undistort(apriltag_detection& detection, cv::Point corner, const KbRad4::Camera& camera) {
  const auto move = [&](double(&point)[2]) {
    // The library counts from the corner of the searched region, the camera matrix from that of
    // the image. With a region at (200, 100), a point at (30, 40) is pixel (230, 140).
    point[0] += corner.x;
    point[1] += corner.y;
    undistort(point, camera);
  };
  for (auto& point : detection.p) move(point);
  move(detection.c);
}

// Whether the distortion could be undone. Where that fails, corners end up far away or nowhere.
bool is_in_sight(const apriltag_detection& detection, const KbRad4::Camera& camera) {
  constexpr float kSteepestRay = 100;  // half a degree from the image plane
  // With fx at 300 a corner may lie up to 30,000 pixels to either side. NaN compares false and so
  // fails as well.
  return std::all_of(std::begin(detection.p), std::end(detection.p), [&camera](const double(&corner)[2]) {
    return std::abs(corner[0] - camera.cx) < kSteepestRay * std::abs(camera.fx) &&
           std::abs(corner[1] - camera.cy) < kSteepestRay * std::abs(camera.fy);
  });
}

// The pose estimate starts from the homography, so it must lead to the corners as they are now. False when they form no
// quadrangle.
bool fit_homography(apriltag_detection& detection) {
  // In the order of detection.p; the library's homography spans a tag from -1 to 1.
  const std::array<cv::Point2f, 4> tag{{{-1, 1}, {1, 1}, {1, -1}, {-1, -1}}};
  std::array<cv::Point2f, 4> pixels;
  for (size_t i = 0; i < 4; ++i) pixels[i] = cv::Point2d(detection.p[i][0], detection.p[i][1]);
  const cv::Matx33d homography = cv::getPerspectiveTransform(tag, pixels);
  // Both matrices hold their 9 doubles row by row, so a plain copy will do.
  std::copy_n(homography.val, 9, detection.H->data);
  // Turns away zero, infinity and NaN alike.
  return std::isnormal(cv::determinant(homography));
}

}  // namespace

TrackerImpl::TrackerImpl(int32_t device_id, Tracker::Callback callback)
    : device_id_(device_id),
      callback_(std::move(callback)),
      settings_(ReadTrackerSettings()),
      family_(CreateTagFamily(settings_.family)),
      detector_(make_detector(settings_)) {
  ZELL_LOG(console, info, "Constructing Fiducial Tracker");
  if (settings_.roi_optimisation)
    ZELL_LOG(console, info, "Fiducial ROI optimisation enabled with scale factor: {}", settings_.roi_scale);
  // Started last, so that an exception from the settings or the family name leaves no thread
  // behind.
  worker_ = std::jthread([this](const std::stop_token& stop) { run(stop); });
}

TrackerImpl::~TrackerImpl() {
  // The stop comes before the event; otherwise the worker could take the event, see no stop yet
  // and wait again. Without a calibration, process() returns early on that event.
  worker_.request_stop();
  post(std::make_shared<EventIn>(nullptr, cv::Mat(), 0));  // wakes the worker
}

void TrackerImpl::run(const std::stop_token& stop) {
  last_profiler_report = Clock::now();
  const bool can_detect = add_family();
  // Also set when the family could not be added: it tells that the slow part is over, not that
  // markers can be found. Events are then taken out and dropped.
  is_ready_ = true;
  while (!stop.stop_requested()) {
    const std::shared_ptr<EventIn> event = input_.pop(std::chrono::milliseconds(200));
    if (!event || !can_detect) continue;
    try {
      process(*event);
    } catch (const std::exception& error) {
      // An exception, even one from the callback, costs a single frame. Leaving the thread it
      // would end the process.
      ZELL_LOG(console, error, "Could not look for markers: {}", error.what());
    }
  }
}

// Takes up to half a second, so the worker does it.
bool TrackerImpl::add_family() {
  // Library calls don't clear errno on success, so an old ENOMEM would pass for a failure of this
  // call.
  errno = 0;  // the library's only way to tell
  apriltag_detector_add_family_bits(detector_.get(), family_.get(), CorrectableBits(*family_));
  if (errno != ENOMEM) return true;
  ZELL_LOG(console, error, "Not enough memory for the markers of {}", settings_.family);
  return false;
}

void TrackerImpl::process(const EventIn& event) {
  // Zero turns the search off and must not reach the modulo below.
  if (settings_.frequency == 0) return;
  // At a frequency of 3 the counter runs 1, 2, 0, so every third frame is searched. Frames without
  // a usable calibration count too.
  frame_counter_ = (frame_counter_ + 1) % settings_.frequency;
  const auto* calibration = dynamic_cast<const KbRad4*>(event.calibration.get());
  const cv::Size size = event.image.size();
  if (frame_counter_ != 0 || !calibration || !can_search(size)) return;

  const ProfiledScope scope("fiducial_tracker");
  KbRad4::Camera camera = calibration->cameras().at(camera_index_);
  if (settings_.full_res_fiducials) double_size(camera);

  auto region = region_.within(size);
  // Cut to the image, a region can become too small. The whole image has passed the same test
  // above.
  if (region && !can_search(region->size())) region.reset();
  // A cut-out keeps the row stride of the whole image, while detect() takes the width for the
  // stride. The clone closes the gaps between rows.
  const Detections detections = detect(region ? event.image(*region).clone() : event.image);
  std::vector<Data> found = locate(detections, camera, region ? region->tl() : cv::Point(), size);
  if (found.empty()) {
    // Reached too when locate() turned down all detections.
    region_.found_nothing(size);
  } else {
    for (Data& data : found) data.timestamp = event.timestamp;
    const ProfiledScope callback_scope("callback");
    callback_(std::move(found));
  }
  report_profile();
}

// The library crashes on images of few pixels. No marker would fit in there.
bool TrackerImpl::can_search(cv::Size image) const {
  // A decimation of 2 asks for 16 pixels on the shorter side; anything up to 1 asks for 8.
  const float smallest_side = 8 * std::max(1.0f, detector_->quad_decimate);
  return static_cast<float>(std::min(image.width, image.height)) >= smallest_side;
}

TrackerImpl::Detections TrackerImpl::detect(const cv::Mat& image) {
  const ProfiledScope scope("detection");
  image_u8_t pixels{image.cols, image.rows, image.cols, image.data};
  // The deleter frees the detections along with their array, so pointers taken from it end with
  // it.
  return {apriltag_detector_detect(detector_.get(), &pixels), apriltag_detections_destroy};
}

// `corner` is where the searched region begins in the image.
std::vector<Data> TrackerImpl::locate(const Detections& detections, const KbRad4::Camera& camera, cv::Point corner,
                                      cv::Size image) {
  std::vector<Data> found;
  for (int i = 0; i < zarray_size(detections.get()); ++i) {
    apriltag_detection* detection;
    zarray_get(detections.get(), i, &detection);
    // A depth of 0.5 drops margins below 20.
    if (detection->decision_margin < settings_.error_filtering_depth * kSurestMargin) continue;
    // Must come first, since both checks below judge the corrected corners.
    undistort(*detection, corner, camera);
    // Over corners that make no sense the library ends the process.
    if (!is_in_sight(*detection, camera) || !fit_homography(*detection)) continue;
    if (const auto data = estimate_pose(*detection, camera)) {
      region_.found(detection->id, {detection->c[0], detection->c[1]}, image);
      found.push_back(*data);
    }
  }
  return found;
}

std::optional<Data> TrackerImpl::estimate_pose(apriltag_detection& detection, const KbRad4::Camera& camera) {
  const auto size = settings_.tag_size_overrides.find(static_cast<uint32_t>(detection.id));
  // Sizes must be in the unit of the camera's translation, because the two are combined below; the
  // position comes out in thousandths of it.
  apriltag_detection_info_t info{&detection, size == settings_.tag_size_overrides.end() ? settings_.size : size->second,
                                 camera.fx,  camera.fy,
                                 camera.cx,  camera.cy};
  apriltag_pose_t pose{};
  const double error = [&] {
    const ProfiledScope scope("pose");
    return estimate_tag_pose(&info, &pose);
  }();
  // The library leaves both matrices to its caller. They are owned before the first return, and
  // the maps below read their memory.
  const Matrix rotation_block(pose.R, std::free), translation_block(pose.t, std::free);
  // A depth of 0 switches this filter off.
  if (error > kLargestError && settings_.error_filtering_depth > 0) return std::nullopt;

  // The camera's pose takes a point of camera 0's frame into its own, so its inverse leads back.
  const Eigen::Matrix3d to_camera_0 = camera.rotation().cast<double>().transpose();
  // The library stores rows one after another; Eigen's default order would read the transpose,
  // which is the inverse rotation.
  const Eigen::Map<const RowMajor3d> rotation(pose.R->data);
  const Eigen::Map<const Eigen::Vector3d> translation(pose.t->data);
  // Turns (1, 2, 3) into (-1, 3, 2). The determinant is 1, so the product below stays a rotation
  // and can become a quaternion.
  const RowMajor3d axes{{-1, 0, 0}, {0, 0, 1}, {0, 1, 0}};
  const Eigen::Quaternionf turn(Eigen::Matrix3f((axes * to_camera_0 * rotation).cast<float>()));
  const Eigen::Vector3f position =
      (1000 * axes * to_camera_0 * (translation - camera.translation().cast<double>())).cast<float>();
  if (!turn.coeffs().allFinite() || !position.allFinite()) return std::nullopt;
  return Data{.id = detection.id,
              .error = error,
              .rotation = {turn.x(), turn.y(), turn.z(), turn.w()},
              .position = {position.x(), position.y(), position.z()}};
}

}  // namespace kr::fiducial
