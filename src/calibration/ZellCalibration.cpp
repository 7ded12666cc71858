/*
 * Builds the two-camera model from a device block, JSON or ready cameras, writes it out again and
 * converts between pixels and rays. Each constructor with data ends in SetUpCameras, which derives
 * the matrices and, if asked, the lens fits from the stored values. The projections, the tensor
 * and the distortion coefficients read these derived values, so a change to the stored ones needs
 * a new set-up. Rotate180 gets it by replacing the whole object.
 */
#include "calibration/ZellCalibration.h"

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "calibration/CalibrationJson.h"
#include "calibration/LegacyGeometry.h"

using zell::JsonValue;
using zell::Matrix4f;

namespace {

// Only the stored part is filled; the matrices and lens fits keep their defaults until
// SetUpCameras runs.
ZellCalibration::Camera MakeCamera(const CameraCalibration& stored) {
  ZellCalibration::Camera camera;
  camera.stored = stored;
  return camera;
}

cv::Point2f ReadPoint(const JsonValue& json) {
  const auto [x, y] = zell::ReadFloats<2>(json);
  return {x, y};
}

JsonValue::Array WritePoint(cv::Point2f point) {
  return {double{point.x}, double{point.y}};
}

// The low 8 bits of a number; 0 for what is none.
uint8_t ReadVersion(const JsonValue& json) {
  return json.kind() == JsonValue::Kind::Bool ? 0 : static_cast<uint8_t>(json.AsInt64());
}

// This form has the rotation in the opposite order of the block.
CameraCalibration ReadCamera(const JsonValue::Hash& json) {
  CameraCalibration camera = zell::ReadStoredCamera(json);
  std::ranges::reverse(camera.extrinsics.rotation);
  return camera;
}

// The camera is taken by value, so undoing ReadCamera's reversal leaves the caller's rotation as
// it was.
JsonValue WriteCamera(CameraCalibration camera, cv::Point2f image_offset) {
  std::ranges::reverse(camera.extrinsics.rotation);
  JsonValue::Hash json = zell::WriteStoredCamera(camera);
  json["img_offset"] = WritePoint(image_offset);
  return json;
}

// One camera's part of the tensor, 34 values.
void AppendCamera(std::vector<float>& tensor, const ZellCalibration::Camera& camera, cv::Point2f image_offset) {
  // The parts come to 2 + 1 + 3 + 2 + 2 + 6 + 2 + 9 + 1 + 6 = 34 values. They have no labels, so
  // their order is the format.
  const auto& [intrinsics, extrinsics] = camera.stored;
  const auto append = [&tensor](const auto& values) {
    tensor.insert(tensor.end(), std::begin(values), std::end(values));
  };
  tensor.insert(tensor.end(), {image_offset.x, image_offset.y, intrinsics.f});
  append(extrinsics.rotation);
  tensor.insert(tensor.end(), {extrinsics.x0, extrinsics.y0});
  append(intrinsics.offset);
  append(intrinsics.radial);
  append(intrinsics.tangential);
  append(camera.from_stereographic.transpose().reshaped());  // row by row
  tensor.push_back(camera.stereographic_to_sensor.limit);
  append(camera.stereographic_to_sensor.coefficients);
}

void RequireKnownVersion(uint8_t version) {
  if (version > 128) throw calibration_exception("Fatal error: Corrupt calibration data (Incorrect version)");
}

// The camera of the same device upside down.
ZellCalibration::Camera TurnedUpsideDown(const ZellCalibration::Camera& camera) {
  CameraCalibration turned = camera.stored;
  auto& [intrinsics, extrinsics] = turned;
  // The sensor position s becomes -1 - s, a half turn about -0.5: an offset of -3 becomes 2, and a
  // second turn brings back -3.
  for (float& offset : intrinsics.offset) offset = -1 - offset;
  // The tangential shift is quadratic and so the same for a point and its opposite. Negating the
  // coefficients makes the shift turn with the point.
  for (float& tangential : intrinsics.tangential) tangential = -tangential;
  extrinsics.f = intrinsics.f;
  extrinsics.x0 = -extrinsics.x0;
  extrinsics.y0 = -extrinsics.y0;
  // SetUp takes x, y and z of the rotation vector from elements 0, 1 and 2. A half turn about the
  // z axis flips the first two and keeps the third.
  extrinsics.rotation[0] = -extrinsics.rotation[0];
  extrinsics.rotation[1] = -extrinsics.rotation[1];
  return MakeCamera(turned);
}

}  // namespace

ZellCalibration::ZellCalibration(const SerializedCalibration& block, const ImageGeometry& image)
    : baseline_(block.baseline),
      q2init_(block.q2init),
      version_(block.version),
      cameras_{MakeCamera(block.cameras[0]), MakeCamera(block.cameras[1])},
      image_(image) {
  // Signature, checksum and version are checked before SetUpCameras, so no lens is fitted to
  // damaged data.
  if (block.signature[0] != 'C' || block.signature[1] != 'A')
    throw calibration_exception("Unexpected header signature for the calibration");
  if (!CalibrationBlockChecksumOk(block))
    throw calibration_exception("Fatal error: Corrupt calibration data (Incorrect checksum)");
  RequireKnownVersion(block.version);
  SetUpCameras(true);
}

ZellCalibration::ZellCalibration(const JsonValue& json, float width, float height) {
  zell::RequireModelName(json, "ZellCalibration", "zell");
  baseline_ = json.Get("baseline").AsFloat();
  q2init_ = json.Get("Q2init").AsFloat();
  version_ = ReadVersion(json.Get("version"));
  RequireKnownVersion(version_);
  // The JSON form has no image size, so the caller supplies it. The offsets are filled per side in
  // the loop below.
  image_ = {.offsets = {}, .scale = ReadPoint(json.Get("img_scale")), .width = width, .height = height};
  const char* const sides[] = {"left", "right"};
  for (size_t i = 0; i < 2; ++i) {
    const JsonValue::Hash& camera = zell::RequireHashMember(json, sides[i]);
    image_.offsets[i] = ReadPoint(camera.at("img_offset"));
    cameras_[i] = MakeCamera(ReadCamera(camera));
  }
  SetUpCameras(true);
}

ZellCalibration::ZellCalibration(const Camera& left, const Camera& right, const ImageGeometry& image, bool fit,
                                 float baseline, float q2init)
    : baseline_(baseline), q2init_(q2init), cameras_{left, right}, image_(image) {
  SetUpCameras(fit);
}

// The origin lies midway between the cameras, so they get opposite shifts: a baseline of 64 with a
// q2init of 0.5 gives 16 for the left and -16 for the right. Without a fit the cameras must bring
// their lens mappings along, as only the matrices are computed here.
void ZellCalibration::SetUpCameras(bool fit) {
  const double half_distance = double{baseline_} * q2init_ * 0.5;
  cameras_[0].SetUp(half_distance);
  cameras_[1].SetUp(-half_distance);
  if (!fit) return;
  for (Camera& camera : cameras_) camera.FitInverse();
}

// Three shared values and 34 for each camera make 71. The first is 0 for equal scales; scales of 2
// and 4 give 1 - 2 / 4 = 0.5.
std::vector<float> ZellCalibration::as_vector() const {
  const bool square_pixels = image_.scale.x == image_.scale.y;
  std::vector<float> tensor{square_pixels ? 0 : 1 - image_.scale.x / image_.scale.y, baseline_,
                            square_pixels ? 0.5f : 1.0f};
  for (size_t i = 0; i < 2; ++i) AppendCamera(tensor, cameras_[i], image_.offsets[i]);
  return tensor;
}

std::string ZellCalibration::pretty_print() const {
  return to_json().ToString({.escape_slash = true, .indented = true});
}

JsonValue ZellCalibration::to_json() const {
  return JsonValue::Hash{{"name", type_name()},
                         {"baseline", double{baseline_}},
                         {"Q2init", double{q2init_}},
                         {"version", int32_t{version_}},
                         {"img_scale", WritePoint(image_.scale)},
                         {"left", WriteCamera(cameras_[0].stored, image_.offsets[0])},
                         {"right", WriteCamera(cameras_[1].stored, image_.offsets[1])}};
}

// The order is that of OpenCV's rational model: two radial, two tangential, then four radial
// coefficients. The stored tangential shift is added on the way from the sensor, so its sign flips
// for this opposite direction. An unknown camera gives an empty result, not an exception.
std::vector<float> ZellCalibration::get_distortion_coefficients(uint32_t camera) const {
  if (camera > 1) return {};
  const auto& k = cameras_[camera].reported.coefficients;
  const auto& tangential = cameras_[camera].stored.intrinsics.tangential;
  return {k[0], k[1], -tangential[0], -tangential[1], k[2], k[3], k[4], k[5]};
}

std::vector<float> ZellCalibration::get_camera_matrix(uint32_t camera) const {
  if (camera > 1) return {};
  const IntrinsicCalibration& lens = cameras_[camera].stored.intrinsics;
  const cv::Point2f offset = image_.offsets[camera];
  // Half the distance between the first and last pixel centres is the unit: a width of 385 gives
  // 192, and a focal length of 96 then becomes 0.5.
  const float centre_x = (image_.width - 1) / 2, centre_y = (image_.height - 1) / 2;
  return {lens.f / centre_x,
          0,
          (offset.x + lens.offset[0]) / centre_x,
          0,
          lens.f / centre_y,
          (offset.y + lens.offset[1]) / centre_y,
          0,
          0,
          1};
}

Matrix4f ZellCalibration::get_extrinsic_matrix(uint32_t camera) const {
  return zell::StereoExtrinsicMatrix(baseline_, camera);
}

cv::Point2f ZellCalibration::PixelToRectilinear(cv::Point2f pixel, uint32_t camera) const {
  // Throws std::out_of_range for a camera above 1, before the unchecked index into the offsets.
  const Camera& chosen = cameras_.at(camera);
  const cv::Point2f offset = image_.offsets[camera];
  const cv::Point2f point =
      chosen.SensorToStereographic({offset.x + image_.scale.x * pixel.x, offset.y + image_.scale.y * pixel.y});
  // A ray 90 degrees off the axis lies at a distance of 2.
  const float remaining = 4 - point.dot(point);
  // At distance 1 the factor is 4 / 3, the tangent of about 53 degrees. Near 90 degrees and beyond
  // it stays at 400, which is 4 / 0.01, so the ray remains finite and keeps its direction.
  return point * (remaining > 0.01f ? 4 / remaining : 400);
}

cv::Point2f ZellCalibration::RectilinearToPixel(cv::Point2f ray, uint32_t camera) const {
  const Camera& chosen = cameras_.at(camera);
  const cv::Point2f offset = image_.offsets[camera];
  // The reverse of the factor in PixelToRectilinear: a ray of length 4 / 3 has a root of 5 / 3 and
  // a factor of 0.75, which leads back to distance 1. A zero ray gets a factor of 1.
  const cv::Point2f sensor = chosen.StereographicToSensor(ray * (2 / (1 + std::sqrt(1 + ray.dot(ray)))));
  return {(sensor.x - offset.x) / image_.scale.x, (sensor.y - offset.y) / image_.scale.y};
}

Matrix4f ZellCalibration::get_scale_offset_matrix(uint32_t) const {
  return zell::LegacyScaleOffsetMatrix(image_.width, image_.height);
}

int64_t ZellCalibration::get_baseline_um() const {
  return zell::MillimetresToMicrometres(baseline_);
}

// Upside down, the right camera stands on the left, so the two swap places. The offsets come as
// left x, left y, right x, right y. The new object is complete before it replaces this one, and it
// must be fitted because the turned cameras carry stored values only. The version is not handed on
// and becomes the default 2.
void ZellCalibration::Rotate180(const std::optional<Eigen::Vector4f>& image_offsets) {
  ImageGeometry image = image_;
  if (image_offsets) {
    const Eigen::Vector4f& offsets = *image_offsets;
    image.offsets = {cv::Point2f{offsets[0], offsets[1]}, cv::Point2f{offsets[2], offsets[3]}};
  }
  *this =
      ZellCalibration(TurnedUpsideDown(cameras_[1]), TurnedUpsideDown(cameras_[0]), image, true, baseline_, q2init_);
}

zell::CalibrationBinary ZellCalibration::to_binary() const {
  struct {
    SerializedCalibration block = CalibrationBlockInit();
    cv::Point2f offsets[2];
    cv::Point2f scale;
  } form;
  // The offsets and the scale take 24 bytes after a block of 156. The assertion catches padding or
  // a changed field, which would alter the binary layout.
  static_assert(sizeof(form) == 180);
  form.block.version = version_;
  form.block.baseline = baseline_;
  form.block.q2init = q2init_;
  for (size_t i = 0; i < 2; ++i) {
    form.block.cameras[i] = cameras_[i].stored;
    form.offsets[i] = image_.offsets[i];
  }
  // The block is sealed after its last field is set. The scale lies outside the block and may
  // follow.
  CalibrationBlockSeal(form.block);
  form.scale = image_.scale;

  const auto* bytes = reinterpret_cast<const uint8_t*>(&form);
  return {.type_id = type_id(), .has_blob = true, .blob = {bytes, bytes + sizeof(form)}, .left = {}, .right = {}};
}

std::optional<Matrix4f> ZellCalibration::get_transform_to_origin(int32_t origin) const {
  return zell::StereoTransformToOrigin(baseline_, origin);
}

// Both pose methods throw whatever the input, so callers must be ready for the exception.
void ZellCalibration::set_extrinsic_matrices(const std::vector<Matrix4f>&) {
  throw std::runtime_error("Unsupported");
}

std::vector<zell::ExtrinsicTensorUpdate> ZellCalibration::get_extrinsic_matrices() const {
  throw std::runtime_error("Unsupported");
}
