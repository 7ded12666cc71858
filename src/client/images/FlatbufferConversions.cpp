/*
 * Turns the calibration tables of a camera image pair into one model, chosen by the code of the
 * left table. The payload is copied into typed values or handed to the model's own parser.
 * Exceptions from parsing end here as null.
 */
#include "client/images/FlatbufferConversions.h"

#include <cstring>
#include <span>
#include <stdexcept>
#include <vector>

#include "calibration/FisheyeCalibration.h"
#include "calibration/FlatCalibration.h"
#include "calibration/KbRad4.h"
#include "calibration/ZellCalibration.h"
#include "foundation/log/Logger.h"

namespace zell {
namespace {

using FlatBuffers::CalibrationGen2;

std::span<const uint8_t> Payload(const CalibrationGen2& table) {
  if (!table.payload()) return {};
  return {table.payload()->data(), table.payload()->size()};
}

// The device's block, the image offsets of both cameras and the image scale.
std::shared_ptr<const Calibration> ReadStereo(const CalibrationGen2& table) {
  struct {
    SerializedCalibration block;
    float offsets[2][2];
    float scale[2];
  } stored;
  // The struct is filled byte for byte, so its size is part of the format: the 16 bytes of offsets
  // and 8 of scale leave 156 for the block, 180 in all.
  static_assert(sizeof stored == 180);
  const std::span<const uint8_t> payload = Payload(table);
  if (payload.size() < sizeof stored || payload[0] != 'C' || payload[1] != 'A')
    throw std::runtime_error("Failed to load calibration data");
  std::memcpy(&stored, payload.data(), sizeof stored);

  const ZellCalibration::ImageGeometry image{.offsets = {cv::Point2f(stored.offsets[0][0], stored.offsets[0][1]),
                                                         cv::Point2f(stored.offsets[1][0], stored.offsets[1][1])},
                                             .scale = {stored.scale[0], stored.scale[1]},
                                             .width = static_cast<float>(table.width()),
                                             .height = static_cast<float>(table.height())};
  return std::make_shared<ZellCalibration>(stored.block, image);
}

std::vector<float> ReadFloats(const CalibrationGen2& table) {
  const std::span<const uint8_t> payload = Payload(table);
  // Bytes after the last whole float are dropped: 10 bytes give 2 floats. An empty payload may
  // have a null pointer, which memcpy must not get even for a size of 0.
  std::vector<float> floats(payload.size() / sizeof(float));
  if (!floats.empty()) std::memcpy(floats.data(), payload.data(), floats.size() * sizeof(float));
  return floats;
}

std::shared_ptr<const Calibration> ReadKbRad4(const CalibrationGen2& table) {
  try {
    return std::make_shared<kr::KbRad4>(Payload(table));
  } catch (const std::exception&) {
    // Caught here rather than in calib_from_fb, so this failure gives null without a log entry.
    return nullptr;
  }
}

}  // namespace

std::shared_ptr<const Calibration> calib_from_fb(const std::array<const CalibrationGen2*, 2>& tables) {
  const auto [left, right] = tables;
  if (!left) return nullptr;
  try {
    switch (left->code()) {
      case 1:
        return ReadStereo(*left);
      case 2:
        // This kind has a list of floats for each camera, so it is the one code that needs the
        // right table too.
        if (!right) return nullptr;
        return std::make_shared<FisheyeCalibration>(left->width(), left->height(), ReadFloats(*left),
                                                    ReadFloats(*right));
      case 3:
        return std::make_shared<FlatCalibration>(FlatCalibration::FromBinary(Payload(*left)));
      case 4:
        return ReadKbRad4(*left);
      default:
        return nullptr;
    }
  } catch (const std::exception& error) {
    ZELL_LOG(zellc, warning, "Error deserialising calibration: {}", error.what());
    return nullptr;
  }
}

}  // namespace zell
