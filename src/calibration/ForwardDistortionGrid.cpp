/*
 * Stores camera poses and an optional transform to the legacy origin, and answers the questions
 * that need nothing else. Mapping points, scaling and rotating log an error and return a neutral
 * value or do nothing, so callers go on running without a lens model. Poses can be replaced later,
 * but their number is fixed at construction.
 */
#include "calibration/ForwardDistortionGrid.h"

#include <limits>
#include <stdexcept>

#include "calibration/LegacyGeometry.h"
#include "foundation/log/Logger.h"

using zell::Matrix4f;

namespace kr {
namespace {

constexpr const char* not_implemented = "Not implemented for ForwardDistortionGrid";

// NaN carries through any arithmetic, so a missing mapping cannot pass for a real point.
const cv::Point2f no_point{std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::quiet_NaN()};

}  // namespace

ForwardDistortionGrid::ForwardDistortionGrid(const zell::JsonValue&, float, float) {
  throw std::runtime_error("not supported");
}

ForwardDistortionGrid::ForwardDistortionGrid(std::vector<Matrix4f> poses, std::optional<Matrix4f> legacy_transform)
    : poses_(std::move(poses)), legacy_transform_(std::move(legacy_transform)) {}

Matrix4f ForwardDistortionGrid::get_extrinsic_matrix(uint32_t camera) const {
  if (camera >= poses_.size())
    throw std::runtime_error("Out of bounds access to ForwardDistortionGrid extrinsic matrices");
  return poses_[camera];
}

cv::Point2f ForwardDistortionGrid::PixelToRectilinear(cv::Point2f, uint32_t) const {
  ZELL_LOG(console, error, not_implemented);
  return no_point;
}

cv::Point2f ForwardDistortionGrid::RectilinearToPixel(cv::Point2f, uint32_t) const {
  ZELL_LOG(console, error, not_implemented);
  return no_point;
}

Matrix4f ForwardDistortionGrid::get_scale_offset_matrix(uint32_t) const {
  ZELL_LOG(console, error, not_implemented);
  return Matrix4f::Identity();
}

void ForwardDistortionGrid::Rotate180(const std::optional<Eigen::Vector4f>&) {
  ZELL_LOG(console, error, not_implemented);
}

// Works from the difference between the first two translations, in metres. Further cameras play no
// part, and with fewer than two there is no baseline.
int64_t ForwardDistortionGrid::get_baseline_um() const {
  if (poses_.size() < 2) return 0;
  return zell::MetresToMicrometres(poses_[0].topRightCorner<3, 1>() - poses_[1].topRightCorner<3, 1>());
}

zell::CalibrationBinary ForwardDistortionGrid::to_binary() const {
  return {.type_id = type_id(), .has_blob = true, .blob = {}, .left = {}, .right = {}};
}

std::optional<Matrix4f> ForwardDistortionGrid::get_transform_to_origin(int32_t origin) const {
  // Empty unless a transform was given at construction; it is not derived from the poses.
  if (origin == zell::OriginZellLegacy) return legacy_transform_;
  if (origin == zell::OriginCamZero) return Matrix4f::Identity();
  return std::nullopt;
}

// The count is checked before the assignment, so a refused call leaves the old poses in place.
void ForwardDistortionGrid::set_extrinsic_matrices(const std::vector<Matrix4f>& poses) {
  if (poses.size() != poses_.size())
    throw std::invalid_argument("Number of extrinsics matrices does not match the number of cameras");
  poses_ = poses;
}

}  // namespace kr
