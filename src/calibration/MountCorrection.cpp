/*
 * Turns a stored tilt and offset into a matrix for the tracking space of a camera pair. Settings
 * arrive through FromValue, are combined by Merge and leave through ToValue; ToMatrix then applies
 * them to a given calibration, from which it takes the tilt axis and the quarter turn of camera 0.
 */
#include "calibration/MountCorrection.h"

#include <Eigen/Geometry>
#include <numbers>
#include <sstream>

#include "calibration/CalibrationJson.h"
#include "calibration/KbRad4.h"
#include "calibration/LegacyGeometry.h"
#include "foundation/log/Logger.h"

using zell::JsonValue;
using zell::Matrix4f;

namespace {

std::string ToText(const Eigen::Matrix4d& matrix) {
  std::ostringstream text;
  text << matrix;
  return text.str();
}

bool IsPair(const zell::Calibration& calibration) {
  const auto* rig = dynamic_cast<const kr::KbRad4*>(&calibration);
  return rig && rig->cameras().size() == 2;
}

}  // namespace

MountCorrection::MountCorrection(bool enabled, std::optional<float> tilt, std::optional<Offset> offset)
    : enabled_(enabled), tilt_(tilt), offset_(offset) {}

MountCorrection MountCorrection::FromValue(const JsonValue& value) {
  MountCorrection correction;
  // Without "enabled" the defaults stand: switched on, with no tilt or offset.
  if (const JsonValue* enabled = value.Find("enabled")) {
    correction.enabled_ = enabled->AsBool();
    if (const JsonValue* tilt = value.Find("tilt")) correction.tilt_ = tilt->AsFloat();
    if (const JsonValue* offset = value.Find("offset")) {
      const JsonValue::Array& values = offset->GetArray();
      // An array of any other length is ignored, leaving the offset unset.
      if (values.size() == 3) correction.offset_ = {values[0].AsDouble(), values[1].AsDouble(), values[2].AsDouble()};
    }
  }
  ZELL_LOG(console, debug, "Mount Correction: {}", correction.ToValue().ToString());
  return correction;
}

JsonValue MountCorrection::ToValue() const {
  // Written even for a default correction, because FromValue reads the other members only beside
  // it.
  JsonValue::Hash value{{"enabled", enabled_}};
  if (tilt_ && *tilt_ != 0) value["tilt"] = double{*tilt_};
  if (offset_ && *offset_ != Offset{}) value["offset"] = JsonValue::Array(offset_->begin(), offset_->end());
  return value;
}

void MountCorrection::Merge(const MountCorrection& update) {
  enabled_ = update.enabled_;
  // An update with neither value just flips the switch and keeps the stored tilt and offset.
  if (update.offset_ || update.tilt_) {
    tilt_ = update.tilt_;
    offset_ = update.offset_;
  }
  ZELL_LOG(console, debug, "Mount Correction Updated: {}", ToValue().ToString());
}

Matrix4f MountCorrection::ToMatrix(const zell::Calibration& calibration) const {
  if (!enabled_ || !IsPair(calibration)) return Matrix4f::Identity();

  Eigen::Matrix4d transform = Eigen::Matrix4d::Identity();
  if (tilt_) {
    // The last column of the inverted extrinsic matrix is the second camera's position as seen
    // from camera 0, so its direction is the line through both cameras.
    const Matrix4f second_camera = calibration.get_extrinsic_matrix(1).inverse();
    const Eigen::Vector3d axis = second_camera.topRightCorner<3, 1>().cast<double>().normalized();
    const double angle = *tilt_ * -std::numbers::pi / 180;
    transform.topLeftCorner<3, 3>() = Eigen::AngleAxisd(angle, axis).toRotationMatrix();
  }
  if (offset_) {
    const Matrix4f turn = zell::CameraRotationMatrix(calibration.get_camera_rotation(0));
    // Set apart from the rotation block, so points are tilted first and then shifted; the tilt
    // does not turn the offset.
    transform.topRightCorner<3, 1>() =
        turn.topLeftCorner<3, 3>().cast<double>() * Eigen::Map<const Eigen::Vector3d>(offset_->data());
  }
  ZELL_LOG(console, debug, "Matrix {}", ToText(transform));
  return transform.cast<float>();
}
