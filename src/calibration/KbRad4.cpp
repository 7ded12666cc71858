/*
 * Holds cameras with intrinsics, four distortion coefficients and a pose, and turns them into a
 * float tensor, a device block, a transform to the legacy origin and stereographic maps. The
 * tensor layout is shared by as_vector and get_extrinsic_matrices, the block layout by Serialize
 * and set_device_cameras. For the maps, the poses are first re-expressed around a centre between
 * the two cameras; each map is then computed when first asked for and kept under maps_mutex_.
 */
#include "calibration/KbRad4.h"

#include <Eigen/Geometry>
#include <bit>
#include <opencv2/calib3d.hpp>
#include <stdexcept>

#include "calibration/LegacyGeometry.h"
#include "calibration/RotationVector.h"
#include "foundation/log/Logger.h"

using zell::Matrix4f;

namespace kr {
namespace {

constexpr int stereographic_size = 384;

// The twelve extrinsic numbers of the tensor: the rotation row by row, then the translation.
std::vector<float> LegacyExtrinsics(const KbRad4::Camera& camera) {
  const Eigen::Matrix<float, 3, 4> pose = zell::CameraExtrinsicsToLegacy(camera.rotation(), camera.translation());
  std::vector<float> values;
  for (int row = 0; row < 3; ++row) values.insert(values.end(), {pose(row, 0), pose(row, 1), pose(row, 2)});
  values.insert(values.end(), {pose(0, 3), pose(1, 3), pose(2, 3)});
  return values;
}

// The pose halfway between two cameras that look in the given directions. Camera 0 is the origin.
Eigen::Matrix4d CentrePose(const Matrix4f& first, const Matrix4f& second, const Eigen::Vector3f& second_position) {
  const Eigen::Quaterniond first_turn(first.cast<double>().topLeftCorner<3, 3>());
  const Eigen::Quaterniond second_turn(second.cast<double>().topLeftCorner<3, 3>());
  Eigen::Matrix4d centre = Eigen::Matrix4d::Identity();
  // Slerp at 0.5 gives the rotation halfway along the shortest arc, so directions 0 and 90 degrees
  // about one axis give 45. Normalising removes rounding errors before the conversion to a matrix.
  centre.topLeftCorner<3, 3>() = first_turn.slerp(0.5, second_turn).normalized().toRotationMatrix();
  // Camera 0 sits at the origin, so the midpoint is just half the position of the other camera.
  centre.topRightCorner<3, 1>() = 0.5 * second_position.cast<double>();
  return centre;
}

// The rays of a stereographic view whose centre is the optical axis and whose edges lie 90 degrees off it.
std::vector<cv::Point3f> StereographicRays(int size) {
  std::vector<cv::Point3f> rays;
  rays.reserve(static_cast<size_t>(size) * size);
  const auto coordinate = [size](int index) {
    // Index 0 gives -1 and the middle index gives 0. The last one stays just short of 1: for size
    // 384, index 383 gives about 0.995.
    return static_cast<float>(2 * (static_cast<float>(index) / static_cast<float>(size)) - 1.0);
  };
  for (int row = 0; row < size; ++row) {
    const float y = coordinate(row);
    for (int column = 0; column < size; ++column) {
      const float x = coordinate(column);
      // Lifts the plane point onto the unit sphere: (0, 0) becomes (0, 0, 1), the axis, and (-1,
      // 0) becomes (-1, 0, 0), 90 degrees off it. Corners lie beyond that: (-1, -1) has z = -1/3.
      const float scale = static_cast<float>(1.0 / (1.0 + x * x + y * y));
      rays.emplace_back(2 * x * scale, 2 * y * scale, (1 - x * x - y * y) * scale);
    }
  }
  return rays;
}

// Returns two size by size images, the pixel x first and the pixel y second. The translation
// passed to OpenCV is zero because the rays are directions without a distance.
std::vector<cv::Mat> make_stereographic_maps(int size, const KbRad4::Camera& camera) {
  const cv::Matx33d matrix(camera.fx, 0, camera.cx, 0, camera.fy, camera.cy, 0, 0, 1);
  const cv::Vec4d distortion(camera.k1, camera.k2, camera.k3, camera.k4);
  cv::Mat pixels;
  cv::fisheye::projectPoints(StereographicRays(size), pixels, cv::Vec3f(zell::RotationVector(camera.rotation()).data()),
                             cv::Vec3d(), matrix, distortion);
  std::vector<cv::Mat> maps;
  cv::split(pixels.reshape(2, size), maps);
  return maps;
}

}  // namespace

Eigen::Matrix3f KbRad4::Camera::rotation() const {
  Eigen::Matrix3f matrix;
  matrix << r11, r12, r13, r21, r22, r23, r31, r32, r33;
  return matrix;
}

Matrix4f KbRad4::Camera::pose() const {
  Matrix4f matrix = Matrix4f::Identity();
  matrix.topLeftCorner<3, 3>() = rotation();
  matrix.topRightCorner<3, 1>() = translation();
  return matrix;
}

// Takes over the upper three rows only; the last row is expected to be 0, 0, 0, 1, which is what
// pose() puts back.
void KbRad4::Camera::set_pose(const Matrix4f& pose) {
  r11 = pose(0, 0), r12 = pose(0, 1), r13 = pose(0, 2), tx = pose(0, 3);
  r21 = pose(1, 0), r22 = pose(1, 1), r23 = pose(1, 2), ty = pose(1, 3);
  r31 = pose(2, 0), r32 = pose(2, 1), r33 = pose(2, 2), tz = pose(2, 3);
}

KbRad4::KbRad4(std::vector<Camera> cameras, std::optional<Matrix4f> legacy_transform)
    : cameras_(std::move(cameras)), legacy_transform_(std::move(legacy_transform)) {
  update_extrinsic_matrices();
  update_stereographic_maps();
}

// The block has room for exactly two cameras, so any other number is refused.
SerializedCalibration KbRad4::Serialize() const {
  if (cameras_.size() != 2) {
    constexpr const char* message = "Only 2 camera KbRad4 calibrations can be serialized to Kestrover camera format";
    ZELL_LOG(console, error, message);
    throw std::runtime_error(message);
  }
  SerializedCalibration block = CalibrationBlockInit();
  block.version = 3;
  for (size_t i = 0; i < 2; ++i) {
    const Camera& camera = cameras_[i];
    const Eigen::Vector3f turn = zell::RotationVector(camera.rotation());
    // The 17 floats must keep the order that set_device_cameras reads by index: fx at 0, fy at 3,
    // cx and cy at 4 and 5, skew at 6, k1 to k4 from 7, the rotation vector from 11 and the
    // translation from 14.
    block.cameras[i] = std::bit_cast<CameraCalibration>(
        std::array<float, 17>{camera.fx, 0, 0, camera.fy, camera.cx, camera.cy, camera.skew, camera.k1, camera.k2,
                              camera.k3, camera.k4, turn[0], turn[1], turn[2], camera.tx, camera.ty, camera.tz});
  }
  // Sealing comes last, when version and cameras have their final values.
  CalibrationBlockSeal(block);
  return block;
}

void KbRad4::set_device_cameras(const SerializedCalibration& block) {
  cameras_.resize(2);
  for (size_t i = 0; i < 2; ++i) {
    const auto words = std::bit_cast<std::array<float, 17>>(block.cameras[i]);
    Camera& camera = cameras_[i];
    camera.fx = words[0], camera.fy = words[3], camera.cx = words[4], camera.cy = words[5], camera.skew = words[6];
    camera.k1 = words[7], camera.k2 = words[8], camera.k3 = words[9], camera.k4 = words[10];
    Matrix4f pose = Matrix4f::Identity();
    pose.topLeftCorner<3, 3>() = zell::RotationMatrix(Eigen::Vector3f(&words[11]));
    pose.topRightCorner<3, 1>() << words[14], words[15], words[16];
    camera.set_pose(pose);
  }
  // Looks at the rotation of camera 1, so it has to run after the poses are set.
  detect_turned_pair();
}

void KbRad4::set_image_size(float width, float height) {
  for (Camera& camera : cameras_) camera.width = width, camera.height = height;
}

void KbRad4::set_extrinsic_matrices(const std::vector<Matrix4f>&) {
  throw std::runtime_error("Unsupported");
}

// A half turn about z can come out as plus or minus pi, hence the absolute value. Only camera 1 is
// examined, as its rotation is taken relative to camera 0.
void KbRad4::detect_turned_pair() {
  // A half turn between the cameras, give or take a tenth of a radian.
  constexpr double least_angle = 3.041592653589793;
  turned_pair_ =
      cameras_.size() == 2 && std::abs(double{zell::RotationVector(cameras_[1].rotation()).z()}) > least_angle;
}

// Cameras of a pair that is not turned, and indices past the pair, get 0.
int32_t KbRad4::get_camera_rotation(uint32_t camera) const {
  if (!turned_pair_ || camera > 1) return 0;
  return camera == 0 ? 2 : 1;
}

// The number of cameras, then 23 floats for each: nine intrinsics, two zeros and the twelve of
// LegacyExtrinsics. Two cameras make 1 + 2 * 23 = 47.
std::vector<float> KbRad4::as_vector() const {
  ZELL_LOG(console, trace, "Using nivora-style KbRad4 tensor output");
  std::vector<float> tensor;
  tensor.reserve(1 + 23 * cameras_.size());
  tensor.push_back(static_cast<float>(cameras_.size()));
  for (const Camera& camera : cameras_) {
    tensor.insert(tensor.end(), {camera.fx, camera.fy, camera.cx, camera.cy, camera.skew, camera.k1, camera.k2,
                                 camera.k3, camera.k4, 0, 0});
    const std::vector<float> pose = LegacyExtrinsics(camera);
    tensor.insert(tensor.end(), pose.begin(), pose.end());
  }
  return tensor;
}

std::string KbRad4::pretty_print() const {
  std::string text = "The tensor from KbRad4\n";
  for (float value : as_vector()) text += fmt::format("{:f}\n", value);
  return text;
}

std::vector<zell::ExtrinsicTensorUpdate> KbRad4::get_extrinsic_matrices() const {
  std::vector<zell::ExtrinsicTensorUpdate> updates;
  // Where the first camera's extrinsics start in as_vector: one count and eleven numbers precede
  // them. The next camera's start at 12 + 23 = 35. A change to that layout must be repeated here.
  int64_t index = 12;
  for (const Camera& camera : cameras_) {
    updates.emplace_back(LegacyExtrinsics(camera), index);
    index += 23;
  }
  return updates;
}

std::optional<Matrix4f> KbRad4::get_transform_to_origin(int32_t origin) const {
  if (origin == zell::OriginZellLegacy) return GetTransformToZellLegacy();
  if (origin == zell::OriginCamZero) return Matrix4f::Identity();
  return std::nullopt;
}

// A transform given at construction wins. Otherwise one is derived from the pair, which is
// possible only with exactly two cameras.
std::optional<Matrix4f> KbRad4::GetTransformToZellLegacy() const {
  if (legacy_transform_) return legacy_transform_;
  if (cameras_.size() != 2) {
    ZELL_LOG(console, warning,
             "Could not calculate Transform to Zell Legacy. ZellC output will likely be in Zell Space (Origin at "
             "camera 0)");
    return std::nullopt;
  }
  const Matrix4f second = legacy_camera_matrix(1).inverse();
  // The image turns of the two cameras are taken out first. In a turned pair the rotations would
  // otherwise be about half a turn apart, and their middle would not be the common viewing
  // direction.
  const Eigen::Matrix4d centre =
      CentrePose(zell::CameraRotationMatrix(get_camera_rotation(0)).inverse() * legacy_camera_matrix(0).inverse(),
                 zell::CameraRotationMatrix(get_camera_rotation(1)).inverse() * second, second.topRightCorner<3, 1>());
  // The centre's pose leads from the centre to camera 0; its inverse is the wanted way to the
  // centre.
  return Matrix4f(centre.inverse().cast<float>());
}

void KbRad4::calculate_centred_calibrations() {
  if (cameras_.size() != 2) return;
  // A pose takes points into its camera, so its inverse holds where the camera stands and looks.
  const Matrix4f first = cameras_[0].pose().inverse();
  const Matrix4f second = cameras_[1].pose().inverse();
  Eigen::Matrix4d centre = CentrePose(first, second, second.topRightCorner<3, 1>());
  // This element is the y part of the centre's x axis, and its sign tells which of the two
  // opposite orientations the halfway rotation gave.
  if (centre(1, 0) < 0) {
    ZELL_LOG(console, info, "Centred calibration is pointing down, rotating 180 in Z");
    // Negating both the x and the y axis is a half turn about z and keeps the matrix a rotation;
    // negating one alone would mirror it.
    centre.leftCols<2>() *= -1;
  }
  centred_cameras_ = cameras_;
  for (Camera& camera : centred_cameras_) {
    // The centre is applied first, so the new pose takes points given relative to the centre
    // straight into the camera.
    const Eigen::Matrix4d pose = camera.pose().cast<double>() * centre;
    camera.set_pose(pose.cast<float>());
  }
}

// Replaces the centred cameras and drops the finished maps, leaving one empty entry for each
// centred camera to be filled on demand.
void KbRad4::update_stereographic_maps() {
  calculate_centred_calibrations();
  const zell::MutexLock lock(maps_mutex_);
  stereographic_maps_.assign(centred_cameras_.size(), {});
}

std::vector<cv::Mat> KbRad4::get_stereographic_maps(uint32_t camera) const {
  const zell::MutexLock lock(maps_mutex_);
  if (camera >= stereographic_maps_.size())
    throw std::runtime_error("Out of bounds access to KbRad4 stereographic maps");
  std::vector<cv::Mat>& maps = stereographic_maps_[camera];
  // An empty entry means not computed yet. The work is done with the lock held, so two callers
  // cannot build the same map twice.
  if (maps.empty()) maps = make_stereographic_maps(stereographic_size, centred_cameras_[camera]);
  // Copying a cv::Mat copies only its header, so callers share the kept pixels and must not write
  // to them.
  return maps;
}

}  // namespace kr
