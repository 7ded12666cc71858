/*
 * Carries a list of floats and a format name, and moves them through JSON and a binary blob.
 * FromBinary reads the layout that to_binary writes: a 64-bit count, that many floats, then the
 * format up to a closing zero byte. Geometry queries give fixed answers that do not depend on the
 * data, except for the baseline, which is read from the list.
 */
#include "calibration/FlatCalibration.h"

#include <cstring>
#include <limits>
#include <stdexcept>

#include "calibration/CalibrationJson.h"
#include "calibration/LegacyGeometry.h"

namespace zell {
namespace {

const cv::Point2f no_point{std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::quiet_NaN()};

}  // namespace

FlatCalibration::FlatCalibration(std::vector<float> data, std::string format)
    : data_(std::move(data)), format_(std::move(format)) {}

// A document without "data" is refused, while an empty array is accepted and leaves data_ empty.
FlatCalibration::FlatCalibration(const JsonValue& json) {
  RequireModelName(json, "FlatCalibration", "flat");
  format_ = MemberText(json, "format");
  const JsonValue* data = json.Find("data");
  if (!data) throw std::exception();
  for (const JsonValue& value : data->GetArray()) data_.push_back(value.AsFloat());
}

FlatCalibration FlatCalibration::FromBinary(std::span<const uint8_t> blob) {
  uint64_t count = 0;
  if (blob.size() < sizeof(count)) throw std::runtime_error("Bad size in FlatCalibration deserialisation");
  std::memcpy(&count, blob.data(), sizeof(count));
  blob = blob.subspan(sizeof(count));
  // Dividing the size that is left, rather than multiplying the count, keeps a huge count from
  // slipping through: 2^62 * 4 would wrap round to 0 in 64 bits.
  if (count > blob.size() / sizeof(float)) throw std::runtime_error("Bad size in FlatCalibration deserialisation");

  std::vector<float> data(count);
  const size_t data_size = count * sizeof(float);
  // An empty vector may have a null data pointer, which memcpy must not be given even for zero
  // bytes.
  if (count > 0) std::memcpy(data.data(), blob.data(), data_size);
  std::string format(blob.begin() + data_size, blob.end());
  if (format.ends_with('\0')) format.pop_back();  // the writer's terminator, and no more than that
  return {std::move(data), std::move(format)};
}

std::string FlatCalibration::pretty_print() const {
  return "pretty_print not yet implemented for Flat Calibration";
}

JsonValue FlatCalibration::to_json() const {
  // The name is the fixed word that the JSON constructor requires, not type_name(), which returns
  // the format.
  return JsonValue::Hash{{"name", "flat"}, {"format", format_}, {"data", ToJsonArray(data_)}};
}

std::vector<float> FlatCalibration::get_distortion_coefficients(uint32_t) const {
  return std::vector<float>(8, 0.0f);
}

std::vector<float> FlatCalibration::get_camera_matrix(uint32_t) const {
  return {1, 0, 0, 0, 1, 0, 0, 0, 1};
}

Matrix4f FlatCalibration::get_extrinsic_matrix(uint32_t) const {
  return Matrix4f::Identity();
}

cv::Point2f FlatCalibration::PixelToRectilinear(cv::Point2f, uint32_t) const {
  return no_point;
}

cv::Point2f FlatCalibration::RectilinearToPixel(cv::Point2f, uint32_t) const {
  return no_point;
}

Matrix4f FlatCalibration::get_scale_offset_matrix(uint32_t) const {
  return Matrix4f::Identity();
}

int64_t FlatCalibration::get_baseline_um() const {
  // With fewer than two values there is no baseline to read, and the answer is 0.
  return data_.size() < 2 ? 0 : MillimetresToMicrometres(data_[1]);
}

void FlatCalibration::Rotate180(const std::optional<Eigen::Vector4f>&) {}

// Two floats with the format "ab" take 8 + 8 + 2 + 1 = 19 bytes. Count and floats are copied as
// they lie in memory, so the blob has the byte order of the machine.
CalibrationBinary FlatCalibration::to_binary() const {
  const uint64_t count = data_.size();
  const auto* count_bytes = reinterpret_cast<const uint8_t*>(&count);
  const auto* data_bytes = reinterpret_cast<const uint8_t*>(data_.data());
  CalibrationBinary binary{.type_id = type_id(), .has_blob = true, .blob = {}, .left = {}, .right = {}};
  binary.blob.insert(binary.blob.end(), count_bytes, count_bytes + sizeof(count));
  binary.blob.insert(binary.blob.end(), data_bytes, data_bytes + count * sizeof(float));
  binary.blob.insert(binary.blob.end(), format_.begin(), format_.end());
  binary.blob.push_back(0);
  return binary;
}

// No pose is known, so the only origin that can be reached is the one the data is already in.
std::optional<Matrix4f> FlatCalibration::get_transform_to_origin(int32_t origin) const {
  if (origin != get_native_origin()) return std::nullopt;
  return Matrix4f::Identity();
}

void FlatCalibration::set_extrinsic_matrices(const std::vector<Matrix4f>&) {
  throw std::runtime_error("Unsupported");
}

}  // namespace zell
