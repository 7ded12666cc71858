/*
 * Moves calibration data between JSON values and plain structs, and checks that a JSON form
 * belongs to the model that reads it. ReadStoredCamera and WriteStoredCamera are counterparts:
 * they use the same keys and nesting, so a key changed in one must change in the other.
 */
#include "calibration/CalibrationJson.h"

#include <fmt/format.h>

#include <algorithm>
#include <stdexcept>

namespace zell {
namespace {

// The length of the target array sets how many numbers are required; further elements in the JSON
// are ignored. All are read before the first is copied, so a failure leaves the target untouched.
template <size_t count>
void ReadNumbers(const JsonValue& json, float (&target)[count]) {
  std::ranges::copy(ReadFloats<count>(json), target);
}

}  // namespace

std::string MemberText(const JsonValue& json, std::string_view key) {
  const JsonValue* member = json.Find(key);
  if (!member) return "null";
  return member->IsString() ? member->AsString() : member->ToString();
}

void RequireModelName(const JsonValue& json, std::string_view class_name, std::string_view model_name) {
  // A form without a name yields "null" here, so it fails the comparison and the message ends in
  // "from: null".
  const std::string name = MemberText(json, "name");
  if (name != model_name) throw std::runtime_error(fmt::format("{} cannot be deserialised from: {}", class_name, name));
}

const JsonValue::Hash& RequireHashMember(const JsonValue& json, std::string_view key) {
  const JsonValue* member = json.Find(key);
  if (!member) throw std::exception();
  return member->GetHash();
}

CameraCalibration ReadStoredCamera(const JsonValue::Hash& json) {
  const JsonValue::Hash& intrinsics = json.at("intrinsics").GetHash();
  const JsonValue::Hash& extrinsics = json.at("extrinsics").GetHash();
  // Starts from zeros, so a field that isn't read below has a defined value.
  CameraCalibration camera{};
  camera.intrinsics.f = intrinsics.at("f").AsFloat();
  ReadNumbers(intrinsics.at("offset"), camera.intrinsics.offset);
  ReadNumbers(intrinsics.at("tangential"), camera.intrinsics.tangential);
  ReadNumbers(intrinsics.at("radial"), camera.intrinsics.radial);
  camera.extrinsics.f = extrinsics.at("f").AsFloat();
  camera.extrinsics.x0 = extrinsics.at("x0").AsFloat();
  camera.extrinsics.y0 = extrinsics.at("y0").AsFloat();
  ReadNumbers(extrinsics.at("rotation"), camera.extrinsics.rotation);
  return camera;
}

JsonValue::Hash WriteStoredCamera(const CameraCalibration& camera) {
  // Binds by position, not by name: the struct must have exactly these two members, intrinsics
  // first.
  const auto& [intrinsics, extrinsics] = camera;
  return {{"intrinsics", JsonValue::Hash{{"f", double{intrinsics.f}},
                                         {"offset", ToJsonArray(intrinsics.offset)},
                                         {"tangential", ToJsonArray(intrinsics.tangential)},
                                         {"radial", ToJsonArray(intrinsics.radial)}}},
          {"extrinsics", JsonValue::Hash{{"f", double{extrinsics.f}},
                                         {"x0", double{extrinsics.x0}},
                                         {"y0", double{extrinsics.y0}},
                                         {"rotation", ToJsonArray(extrinsics.rotation)}}}};
}

}  // namespace zell
