// How KbRad4 maps between pixels and rays, and where its cameras stand.
#include <Eigen/LU>
#include <stdexcept>

#include "calibration/KbRad4.h"
#include "calibration/LegacyGeometry.h"

using zell::Matrix4f;

namespace kr {
namespace {

// Filled by position, so the order here must follow the members of FisheyeLens. This is the lens
// of the image as stored, before any quarter turn.
zell::FisheyeLens LensOf(const KbRad4::Camera& camera) {
  return {camera.fx, camera.fy, camera.cx, camera.cy, camera.skew, camera.k1, camera.k2, camera.k3, camera.k4};
}

}  // namespace

// The pose without the quarter turn; update_extrinsic_matrices adds that. The identity supplies
// the bottom row, which makes the result a full 4x4 matrix that can be multiplied and inverted.
Matrix4f KbRad4::legacy_camera_matrix(uint32_t camera) const {
  const Camera& record = cameras_.at(camera);
  Matrix4f matrix = Matrix4f::Identity();
  matrix.topRows<3>() = zell::CameraExtrinsicsToLegacy(record.rotation(), record.translation());
  return matrix;
}

// Rebuilds the list from nothing, so it may be called repeatedly. The quarter turn multiplies from
// the left and thus acts after the pose, in the camera's own frame.
void KbRad4::update_extrinsic_matrices() {
  detect_turned_pair();
  extrinsic_matrices_.clear();
  for (uint32_t i = 0; i < cameras_.size(); ++i)
    extrinsic_matrices_.push_back(zell::CameraRotationMatrix(get_camera_rotation(i)) * legacy_camera_matrix(i));
}

// Returns the cached matrix, which reflects changes to cameras_ only once
// update_extrinsic_matrices has run.
Matrix4f KbRad4::get_extrinsic_matrix(uint32_t camera) const {
  if (camera >= extrinsic_matrices_.size())
    throw std::runtime_error("Out of bounds access to KbRad4 extrinsic matrices");
  return extrinsic_matrices_[camera];
}

std::vector<float> KbRad4::get_distortion_coefficients(uint32_t camera) const {
  const Camera& record = cameras_.at(camera);
  return {record.k1, record.k2, record.k3, record.k4};
}

std::vector<float> KbRad4::get_camera_matrix(uint32_t camera) const {
  const Camera& record = cameras_.at(camera);
  return {record.fx, 0, record.cx, 0, record.fy, record.cy, 0, 0, 1};
}

// A quarter turn exchanges the image axes, hence the swapped focal lengths. The principal point
// moves along: for 640x480 with cx 300 and cy 200, rotation 1 gives (480 - 1 - 200, 300) = (279,
// 300), and any other nonzero rotation gives (200, 640 - 1 - 300) = (200, 339). The 1 is there
// because pixel indices end at size - 1.
zell::FisheyeLens KbRad4::rotated_intrinsics(uint32_t camera) const {
  const Camera& record = cameras_.at(camera);
  zell::FisheyeLens lens = LensOf(record);
  const int32_t rotation = get_camera_rotation(camera);
  if (rotation == 0) return lens;
  std::swap(lens.fx, lens.fy);
  lens.skew = 0;
  lens.cx = rotation == 1 ? record.height - 1 - record.cy : record.cy;
  lens.cy = rotation == 1 ? record.cx : record.width - 1 - record.cx;
  return lens;
}

// Dividing by y, the optical axis, gives the rectilinear ray: (0.5, 2, 1) becomes (0.25, 0.5). A y
// of 0 has no finite ray, and a direction behind the camera lands on the same pixel as its
// opposite.
cv::Point2f KbRad4::project_point(const Eigen::Vector3f& direction, uint32_t camera, bool use_rotation) const {
  const zell::FisheyeLens lens = use_rotation ? rotated_intrinsics(camera) : LensOf(cameras_.at(camera));
  return lens.Project({direction.x() / direction.y(), direction.z() / direction.y()});
}

cv::Point2f KbRad4::RectilinearToPixel(cv::Point2f ray, uint32_t camera) const {
  return RectilinearToPixel(ray, camera, true);
}

cv::Point2f KbRad4::RectilinearToPixel(cv::Point2f ray, uint32_t camera, bool use_rotation) const {
  return project_point({ray.x, 1, ray.y}, camera, use_rotation);
}

cv::Point2f KbRad4::PixelToRectilinear(cv::Point2f pixel, uint32_t camera) const {
  // rotated_intrinsics checks the index and throws before the unchecked access to cameras_ is
  // evaluated.
  return rotated_intrinsics(camera).Undistort(pixel, cameras_[camera].rotation());
}

void KbRad4::fill_undistortion_table(uint32_t camera, std::span<float> table, int columns, int rows) const {
  const zell::FisheyeLens lens = rotated_intrinsics(camera);
  const Camera& record = cameras_[camera];
  // Rays lie half a step off the axis: with 64 columns, index 0 gives (-32 + 0.5) / 8 = -3.9375
  // and index 63 gives 3.9375.
  const auto coordinate = [](int index, int count) { return (static_cast<float>(index - count / 2) + 0.5f) * 0.125f; };
  float* entry = table.data();
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      const cv::Point2f pixel = lens.Project({coordinate(column, columns), coordinate(row, rows)});
      *entry++ = pixel.x / record.width;
      *entry++ = 1 - pixel.y / record.height;
    }
  }
}

Matrix4f KbRad4::get_scale_offset_matrix(uint32_t camera) const {
  const Camera& record = cameras_.at(camera);
  return zell::LegacyScaleOffsetMatrix(record.width, record.height);
}

int64_t KbRad4::get_baseline_um() const {
  if (cameras_.size() < 2) return 0;
  // With camera 0 at the origin, the length of the other camera's translation equals the distance
  // between them, however that camera is rotated. Cameras beyond the second are ignored.
  return zell::MetresToMicrometres(cameras_[0].translation() - cameras_[1].translation());
}

// The cameras of a pair trade roles. Inverting the second pose expresses the old camera 0 relative
// to the old camera 1, which becomes the origin, and the lens values are swapped to match; image
// sizes stay in place. Other rigs only have their derived data rebuilt, and the offsets are not
// used.
void KbRad4::Rotate180(const std::optional<Eigen::Vector4f>&) {
  if (cameras_.size() == 2) {
    Camera& left = cameras_[0];
    Camera& right = cameras_[1];
    right.set_pose(right.pose().inverse());
    for (float Camera::*field : {&Camera::fx, &Camera::fy, &Camera::cx, &Camera::cy, &Camera::skew, &Camera::k1,
                                 &Camera::k2, &Camera::k3, &Camera::k4})
      std::swap(left.*field, right.*field);
  }
  update_extrinsic_matrices();
  update_stereographic_maps();
}

}  // namespace kr
