#include "calibration/CalibrationText.h"

#include <algorithm>
#include <istream>
#include <sstream>
#include <stdexcept>

#include "calibration/CalibrationJson.h"
#include "foundation/json/JsonText.h"

using zell::JsonValue;

namespace {

template <size_t count>
void ReadNumbers(const JsonValue& json, float (&target)[count]) {
  std::ranges::copy(zell::ReadFloats<count>(json), target);
}

CameraCalibration ReadCamera(const JsonValue::Hash& json) {
  CameraCalibration camera{};
  const JsonValue::Hash& intrinsics = json.at("intrinsics").GetHash();
  camera.intrinsics.f = intrinsics.at("f").AsFloat();
  ReadNumbers(intrinsics.at("offset"), camera.intrinsics.offset);
  ReadNumbers(intrinsics.at("tangential"), camera.intrinsics.tangential);
  ReadNumbers(intrinsics.at("radial"), camera.intrinsics.radial);

  const JsonValue::Hash& extrinsics = json.at("extrinsics").GetHash();
  camera.extrinsics.f = extrinsics.at("f").AsFloat();
  camera.extrinsics.x0 = extrinsics.at("x0").AsFloat();
  camera.extrinsics.y0 = extrinsics.at("y0").AsFloat();
  ReadNumbers(extrinsics.at("rotation"), camera.extrinsics.rotation);
  return camera;
}

// A date and time in quotes, or a plain number of nanoseconds.
uint32_t ReadSeconds(const JsonValue& json) {
  if (!json.IsString()) return static_cast<uint32_t>(json.AsUInt64() / 1'000'000'000);
  std::istringstream text(json.AsString());
  const auto since_epoch = zell::ReadDateTime(text).time_since_epoch();
  return static_cast<uint32_t>(std::chrono::duration_cast<std::chrono::seconds>(since_epoch).count());
}

SerializedCalibration ReadText(std::istream& stream) {
  JsonValue json;
  JsonValue::Read(stream, json);
  const JsonValue::Hash& members = json.GetHash();
  const std::string signature = members.at("Signature").AsString();
  if (signature.size() != 2) throw std::runtime_error("Bad signature");

  SerializedCalibration block{};
  std::ranges::copy(signature, block.signature);
  block.version = static_cast<unsigned char>(members.at("Version").AsUInt32());
  block.score = static_cast<unsigned char>(members.at("Score").AsUInt32());
  block.timestamp = ReadSeconds(members.at("timestamp"));
  block.baseline = members.at("baseline").AsFloat();
  block.q2init = members.at("Q2init").AsFloat();
  block.cameras[0] = ReadCamera(members.at("left").GetHash());
  block.cameras[1] = ReadCamera(members.at("right").GetHash());
  CalibrationBlockSeal(block);
  return block;
}

JsonValue WriteCamera(const CameraCalibration& camera) {
  const auto& [intrinsics, extrinsics] = camera;
  return JsonValue::Hash{{"intrinsics", JsonValue::Hash{{"f", double{intrinsics.f}},
                                                        {"offset", zell::ToJsonArray(intrinsics.offset)},
                                                        {"tangential", zell::ToJsonArray(intrinsics.tangential)},
                                                        {"radial", zell::ToJsonArray(intrinsics.radial)}}},
                         {"extrinsics", JsonValue::Hash{{"f", double{extrinsics.f}},
                                                        {"x0", double{extrinsics.x0}},
                                                        {"y0", double{extrinsics.y0}},
                                                        {"rotation", zell::ToJsonArray(extrinsics.rotation)}}}};
}

}  // namespace

SerializedCalibration ReadCalibrationData(std::istream& stream) {
  SerializedCalibration block;
  stream.read(reinterpret_cast<char*>(&block), sizeof(block));
  if (stream && block.signature[0] == 'C' && block.signature[1] == 'A') return block;
  try {
    stream.clear();  // a text may be shorter than the block
    if (!stream.seekg(0)) throw std::runtime_error("Cannot go back");
    return ReadText(stream);
  } catch (const std::exception&) {
    throw std::runtime_error("Failed to load calibration data");
  }
}

void WriteCalibrationText(const SerializedCalibration& calibration, std::ostream& stream) {
  const std::string signature(std::begin(calibration.signature), std::end(calibration.signature));
  const JsonValue::Time timestamp{std::chrono::seconds(calibration.timestamp)};
  const JsonValue json = JsonValue::Hash{{"Signature", signature},
                                         {"Version", uint32_t{calibration.version}},
                                         {"Score", uint32_t{calibration.score}},
                                         {"timestamp", timestamp},
                                         {"baseline", double{calibration.baseline}},
                                         {"Q2init", double{calibration.q2init}},
                                         {"left", WriteCamera(calibration.cameras[0])},
                                         {"right", WriteCamera(calibration.cameras[1])}};
  json.Write(stream, {.escape_slash = false, .indented = true});
}
