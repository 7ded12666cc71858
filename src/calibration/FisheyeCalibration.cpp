/*
 * Keeps one baseline and two cameras in a Rig and converts them to and from JSON and flat lists of
 * floats. The JSON and list constructors first build a Rig, then delegate to the Rig constructor,
 * which hands the same cameras to the undistortion model. Mapping of points and the scale-offset
 * matrix are left to that model, while extrinsics, origin transforms and the baseline in
 * micrometres are worked out from the rig's baseline. The order of numbers in a list is shared by
 * CameraFromCoefficients and AppendCamera, so the two have to change together.
 */
#include "calibration/FisheyeCalibration.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>

#include "calibration/CalibrationJson.h"
#include "calibration/LegacyGeometry.h"

namespace zell {
namespace {

// The baseline, then everything of one camera.
constexpr size_t coefficient_count = 12;

// Element 0 is the baseline, so the camera's own numbers start at 1 and end at 11. Indexing is
// unchecked: the caller must have made sure that the list holds coefficient_count values.
FisheyeCamera CameraFromCoefficients(const std::vector<float>& list) {
  return {.fx = list[1],
          .fy = list[2],
          .cx = list[3],
          .cy = list[4],
          .distortion = {list[5], list[6], list[7], list[8]},
          .rotation = {list[9], list[10], list[11]}};
}

// Adds eleven floats: fx, fy, cx, cy, then k1 to k4, then the rotation vector.
// CameraFromCoefficients reads them by position, which works only when exactly one value, the
// baseline, stands before them.
void AppendCamera(std::vector<float>& list, const FisheyeCamera& camera) {
  list.insert(list.end(), {camera.fx, camera.fy, camera.cx, camera.cy});
  list.insert(list.end(), camera.distortion.begin(), camera.distortion.end());
  list.insert(list.end(), camera.rotation.begin(), camera.rotation.end());
}

// The distortion is nested inside the intrinsics and the rotation inside the extrinsics, so each
// inner hash is fetched before its numbers are read.
FisheyeCamera CameraFromJson(const JsonValue::Hash& json) {
  const JsonValue::Hash& intrinsics = json.at("intrinsics").GetHash();
  const JsonValue::Hash& distortion = intrinsics.at("distortion").GetHash();
  const JsonValue::Hash& rotation = json.at("extrinsics").GetHash().at("rotation").GetHash();
  const auto number = [](const JsonValue::Hash& members, const char* key) { return members.at(key).AsFloat(); };
  return {.fx = number(intrinsics, "fx"),
          .fy = number(intrinsics, "fy"),
          .cx = number(intrinsics, "cx"),
          .cy = number(intrinsics, "cy"),
          .distortion = {number(distortion, "k1"), number(distortion, "k2"), number(distortion, "k3"),
                         number(distortion, "k4")},
          .rotation = {number(rotation, "rx"), number(rotation, "ry"), number(rotation, "rz")}};
}

// Uses the same nesting and keys as CameraFromJson, so that what is written here can be read back.
// Floats widen to double without loss.
JsonValue CameraToJson(const FisheyeCamera& camera) {
  const auto& [k1, k2, k3, k4] = camera.distortion;
  const auto& [rx, ry, rz] = camera.rotation;
  return JsonValue::Hash{
      {"intrinsics",
       JsonValue::Hash{
           {"fx", double{camera.fx}},
           {"fy", double{camera.fy}},
           {"cx", double{camera.cx}},
           {"cy", double{camera.cy}},
           {"distortion",
            JsonValue::Hash{{"k1", double{k1}}, {"k2", double{k2}}, {"k3", double{k3}}, {"k4", double{k4}}}}}},
      {"extrinsics",
       JsonValue::Hash{{"rotation", JsonValue::Hash{{"rx", double{rx}}, {"ry", double{ry}}, {"rz", double{rz}}}}}}};
}

std::string DescribeCamera(std::string_view name, const FisheyeCamera& camera) {
  const auto& [k1, k2, k3, k4] = camera.distortion;
  const auto& [rx, ry, rz] = camera.rotation;
  return fmt::format(
      "{}\n\tFocal lengths\n\t\tX: {}\n\t\tY: {}\n\tPrinciple Point ({},{})\n"
      "\tDistortion coefficients\n\t\t{}\n\t\t{}\n\t\t{}\n\t\t{}\n\tRotation Vector\n\t\t[{},{},{}]\n",
      name, camera.fx, camera.fy, camera.cx, camera.cy, k1, k2, k3, k4, rx, ry, rz);
}

// Both sizes are checked before anything is indexed. The baseline comes from the left list alone;
// the right list must still have its first element, or every later position would shift by one.
FisheyeCalibration::Rig RigFromCoefficients(const std::vector<float>& left, const std::vector<float>& right) {
  if (left.size() != coefficient_count || right.size() != coefficient_count)
    throw std::runtime_error(fmt::format(
        "Incorrect calibration format, attempted deserialisation of fisheyecalibration from coefficients: {} {}",
        left.size(), right.size()));
  return {left[0], CameraFromCoefficients(left), CameraFromCoefficients(right)};
}

// The model name is checked before any number is read, so a document for another model is not
// taken for a fisheye one.
FisheyeCalibration::Rig RigFromJson(const JsonValue& json) {
  RequireModelName(json, "FisheyeCalibration", "fisheye");
  return {json.Get("baseline").AsFloat(), CameraFromJson(RequireHashMember(json, "left")),
          CameraFromJson(RequireHashMember(json, "right"))};
}

}  // namespace

FisheyeCalibration::FisheyeCalibration(const JsonValue& json, uint32_t width, uint32_t height)
    : FisheyeCalibration(width, height, RigFromJson(json)) {}

FisheyeCalibration::FisheyeCalibration(uint32_t width, uint32_t height, const std::vector<float>& left,
                                       const std::vector<float>& right)
    : FisheyeCalibration(width, height, RigFromCoefficients(left, right)) {}

FisheyeCalibration::FisheyeCalibration(uint32_t width, uint32_t height, const Rig& rig)
    : rig_(rig), model_(width, height, rig.left, rig.right) {}

// Gives 1 + 11 + 11 = 23 floats. The baseline stands here once, whereas to_binary puts it at the
// head of both lists, so this vector cannot simply be cut in half for the list constructor.
std::vector<float> FisheyeCalibration::as_vector() const {
  std::vector<float> tensor{rig_.baseline};
  AppendCamera(tensor, rig_.left);
  AppendCamera(tensor, rig_.right);
  return tensor;
}

std::string FisheyeCalibration::pretty_print() const {
  return "\nFish Eye Calibration\n" + DescribeCamera("Left Camera", rig_.left) +
         DescribeCamera("Right Camera", rig_.right);
}

JsonValue FisheyeCalibration::to_json() const {
  return JsonValue::Hash{{"name", type_name()},
                         {"baseline", double{rig_.baseline}},
                         {"left", CameraToJson(rig_.left)},
                         {"right", CameraToJson(rig_.right)}};
}

std::vector<float> FisheyeCalibration::get_distortion_coefficients(uint32_t camera) const {
  const auto& distortion = camera_at(camera).distortion;
  return {distortion.begin(), distortion.end()};
}

// The 3x3 matrix row by row, with the principal point in the third column. The zero after fx is
// the skew, which this model does not have.
std::vector<float> FisheyeCalibration::get_camera_matrix(uint32_t camera) const {
  const Camera& chosen = camera_at(camera);
  return {chosen.fx, 0, chosen.cx, 0, chosen.fy, chosen.cy, 0, 0, 1};
}

// Depends on the baseline and the camera index only. The rotation of the camera is not in the
// matrix, because PixelToRectilinear has already turned the rays by it.
Matrix4f FisheyeCalibration::get_extrinsic_matrix(uint32_t camera) const {
  return StereoExtrinsicMatrix(rig_.baseline, camera);
}

cv::Point2f FisheyeCalibration::PixelToRectilinear(cv::Point2f pixel, uint32_t camera) const {
  return model_.PixelToRectilinear(pixel, camera);
}

cv::Point2f FisheyeCalibration::RectilinearToPixel(cv::Point2f ray, uint32_t camera) const {
  return model_.RectilinearToPixel(ray, camera);
}

// The index has no effect, since both cameras share one image size.
Matrix4f FisheyeCalibration::get_scale_offset_matrix(uint32_t) const {
  return model_.ScaleOffsetMatrix();
}

int64_t FisheyeCalibration::get_baseline_um() const {
  return MillimetresToMicrometres(rig_.baseline);
}

void FisheyeCalibration::Rotate180(const std::optional<Eigen::Vector4f>&) {}

// Each list starts with the baseline and goes on with the eleven numbers of its camera, which
// makes the twelve that RigFromCoefficients insists on.
CalibrationBinary FisheyeCalibration::to_binary() const {
  CalibrationBinary binary{
      .type_id = type_id(), .has_blob = false, .blob = {}, .left = {rig_.baseline}, .right = {rig_.baseline}};
  AppendCamera(binary.left, rig_.left);
  AppendCamera(binary.right, rig_.right);
  return binary;
}

std::optional<Matrix4f> FisheyeCalibration::get_transform_to_origin(int32_t origin) const {
  return StereoTransformToOrigin(rig_.baseline, origin);
}

void FisheyeCalibration::set_extrinsic_matrices(const std::vector<Matrix4f>&) {
  throw std::runtime_error("Unsupported");
}

std::vector<ExtrinsicTensorUpdate> FisheyeCalibration::get_extrinsic_matrices() const {
  throw std::runtime_error("Unsupported");
}

}  // namespace zell
