// How the models read the members of their JSON forms.
#pragma once

#include <array>
#include <string>
#include <string_view>

#include "calibration/SerializedCalibration.h"
#include "foundation/json/JsonValue.h"

namespace zell {

// A member's text: a string as it is, anything else as JSON; "null" for a missing member.
std::string MemberText(const JsonValue& json, std::string_view key);

// Throws "ZellCalibration cannot be deserialised from: fisheye", with the two names in place, for another model's form.
void RequireModelName(const JsonValue& json, std::string_view class_name, std::string_view model_name);

// A member that must be a hash; a bare std::exception when it is missing or of another kind.
const JsonValue::Hash& RequireHashMember(const JsonValue& json, std::string_view key);

// The first elements of an array as floats; throws when the value is no array or is too short.
template <size_t count>
std::array<float, count> ReadFloats(const JsonValue& json) {
  std::array<float, count> values;
  for (size_t i = 0; i < count; ++i) values[i] = json.At(i).AsFloat();
  return values;
}

// Calibrations write every number as a double.
template <typename Range>
JsonValue::Array ToJsonArray(const Range& values) {
  JsonValue::Array array;
  for (float value : values) array.emplace_back(static_cast<double>(value));
  return array;
}

// A camera of the device's calibration block.
CameraCalibration ReadStoredCamera(const JsonValue::Hash& json);
JsonValue::Hash WriteStoredCamera(const CameraCalibration& camera);

}  // namespace zell
