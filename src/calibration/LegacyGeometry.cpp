/*
 * Converts camera poses, distances and image scales between OpenCV's axes in metres and the legacy
 * frame in millimetres. The functions are stateless; callers such as KbRad4 multiply the pose
 * conversion with the quarter turn to get a complete extrinsic matrix.
 */
#include "calibration/LegacyGeometry.h"

#include "calibration/Calibration.h"
#include "foundation/json/SaturatingCast.h"

namespace zell {

Matrix4f TranslationX(float x) {
  Matrix4f matrix = Matrix4f::Identity();
  matrix(0, 3) = x;
  return matrix;
}

Matrix4f CameraRotationMatrix(int32_t rotation_type) {
  if (rotation_type != 1 && rotation_type != 2) return Matrix4f::Identity();
  const float sine = rotation_type == 1 ? 1.0f : -1.0f;
  Matrix4f matrix;
  // Type 1 sends the x axis to -z and z to x; type 2 does the reverse.
  matrix << 0, 0, sine, 0,  //
      0, 1, 0, 0,           //
      -sine, 0, 0, 0,       //
      0, 0, 0, 1;
  return matrix;
}

Eigen::Matrix<float, 3, 4> CameraExtrinsicsToLegacy(const Eigen::Matrix3f& rotation,
                                                    const Eigen::Vector3f& translation) {
  Eigen::Matrix3f axes;  // its own inverse
  axes << -1, 0, 0,      //
      0, 0, 1,           //
      0, 1, 0;
  Eigen::Matrix<float, 3, 4> pose;
  // Converts to OpenCV axes, rotates, and converts back. A translation of (0.06, 0, 0) metres
  // becomes (-60, 0, 0) millimetres.
  pose.leftCols<3>() = axes * rotation * axes;
  pose.col(3) << -1000 * translation.x(), 1000 * translation.z(), 1000 * translation.y();
  return pose;
}

Matrix4f LegacyScaleOffsetMatrix(float width, float height) {
  Matrix4f matrix;
  // For a width of 640, x = -4 gives -320 + 320 = 0 and x = 4 gives 640.
  matrix << width / 8, 0, 0, width / 2,  //
      0, 1, 0, 0,                        //
      0, 0, height / 8, height / 2,      //
      0, 0, 0, 1;
  return matrix;
}

int64_t MillimetresToMicrometres(float baseline) {
  return SaturatingCast<int32_t>(baseline * 1000.0f);
}

int64_t MetresToMicrometres(const Eigen::Vector3f& distance) {
  return SaturatingCast<int64_t>(double{distance.stableNorm()} * 1'000'000);
}

Matrix4f StereoExtrinsicMatrix(float baseline, uint32_t camera) {
  // A baseline of 60 puts camera 0 at -30 and any other index at 30.
  return TranslationX(camera == 0 ? -baseline / 2 : baseline / 2);
}

std::optional<Matrix4f> StereoTransformToOrigin(float baseline, int32_t origin) {
  if (origin == OriginZellLegacy) return Matrix4f::Identity();
  if (origin == OriginCamZero) return TranslationX(-baseline / 2);
  return std::nullopt;
}

}  // namespace zell
