/*
 * Loads a device calibration block from a stream that holds either its raw bytes or a JSON text,
 * and writes the JSON text. Reading tries the raw form first and goes back to the start for the
 * text when the size or signature doesn't fit. WriteCalibrationText uses the member names that
 * ReadText looks up, so the two must change together.
 */
#include "calibration/CalibrationText.h"

#include <algorithm>
#include <istream>
#include <sstream>
#include <stdexcept>

#include "calibration/CalibrationJson.h"
#include "foundation/json/JsonText.h"

using zell::JsonValue;

namespace {

// A date and time in quotes, or a plain number of nanoseconds.
uint32_t ReadSeconds(const JsonValue& json) {
  // Whole seconds remain: 1'500'000'000 nanoseconds become 1.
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
  // The copy below has no bound of its own, so this check keeps it within the two characters of
  // the block's signature.
  if (signature.size() != 2) throw std::runtime_error("Bad signature");

  SerializedCalibration block{};
  std::ranges::copy(signature, block.signature);
  block.version = static_cast<unsigned char>(members.at("Version").AsUInt32());
  block.score = static_cast<unsigned char>(members.at("Score").AsUInt32());
  block.timestamp = ReadSeconds(members.at("timestamp"));
  block.baseline = members.at("baseline").AsFloat();
  block.q2init = members.at("Q2init").AsFloat();
  block.cameras[0] = zell::ReadStoredCamera(members.at("left").GetHash());
  block.cameras[1] = zell::ReadStoredCamera(members.at("right").GetHash());
  // Comes last, when every field has its final value. The text has no member for the seal, so it
  // is made anew here.
  CalibrationBlockSeal(block);
  return block;
}

}  // namespace

SerializedCalibration ReadCalibrationData(std::istream& stream) {
  SerializedCalibration block;
  stream.read(reinterpret_cast<char*>(&block), sizeof(block));
  // The stream is tested first because after a short read the block isn't completely filled.
  if (stream && block.signature[0] == 'C' && block.signature[1] == 'A') return block;
  try {
    // The short read has set the fail bit, and seekg would do nothing while it stands.
    stream.clear();  // a text may be shorter than the block
    // Goes to position 0, so the calibration must begin the stream and the stream must be
    // seekable.
    if (!stream.seekg(0)) throw std::runtime_error("Cannot go back");
    return ReadText(stream);
  } catch (const std::exception&) {
    // Replaces the cause, whether a failed seek, bad JSON or a wrong signature, with one message
    // for callers.
    throw std::runtime_error("Failed to load calibration data");
  }
}

void WriteCalibrationText(const SerializedCalibration& calibration, std::ostream& stream) {
  // Built from both ends of the array, since the signature has no terminating zero to stop at.
  const std::string signature(std::begin(calibration.signature), std::end(calibration.signature));
  const JsonValue::Time timestamp{std::chrono::seconds(calibration.timestamp)};
  const JsonValue json = JsonValue::Hash{{"Signature", signature},
                                         {"Version", uint32_t{calibration.version}},
                                         {"Score", uint32_t{calibration.score}},
                                         {"timestamp", timestamp},
                                         {"baseline", double{calibration.baseline}},
                                         {"Q2init", double{calibration.q2init}},
                                         {"left", zell::WriteStoredCamera(calibration.cameras[0])},
                                         {"right", zell::WriteStoredCamera(calibration.cameras[1])}};
  json.Write(stream, {.escape_slash = false, .indented = true});
}
