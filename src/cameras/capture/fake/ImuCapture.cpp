#include "cameras/capture/fake/ImuCapture.h"

#include <exception>
#include <istream>
#include <sstream>
#include <stdexcept>
#include <utility>

#include "foundation/json/JsonValue.h"
#include "foundation/log/Logger.h"

namespace zell::fake {
namespace {

// Nine values and room for one more field. Throws for a line that is not like that.
ImuSample parse_sample(const std::string& line) {
  std::istringstream fields(line);
  const auto next_field = [&fields] {
    std::string field;
    std::getline(fields, field, ',');
    return field;
  };
  ImuSample sample;
  sample.system_us = std::stoll(next_field());
  sample.device_us = std::stoll(next_field());
  for (float& value : sample.accel) value = std::stof(next_field());
  for (float& value : sample.gyro) value = std::stof(next_field());
  sample.temperature = std::stof(next_field());
  next_field();
  if (!fields.eof()) throw std::invalid_argument("Extra unexpected data found in CSV");
  return sample;
}

std::vector<ImuSample> read_samples(std::istream& file) {
  std::vector<ImuSample> samples;
  std::string line;
  std::getline(file, line);  // the header
  while (std::getline(file, line)) {
    try {
      samples.push_back(parse_sample(line));
    } catch (const std::logic_error&) {
      // Damaged lines are left out.
    }
  }
  return samples;
}

bool read_transform(const JsonValue& sensor, float (&transform)[12]) {
  const JsonValue* values = sensor.Find("0");
  if (!values || !values->IsArray() || values->GetArray().size() != 12) return false;
  for (size_t i = 0; i < 12; ++i) {
    const JsonValue& value = values->GetArray()[i];
    if (value.kind() < JsonValue::Kind::Int32) return false;
    transform[i] = value.AsFloat();
  }
  return true;
}

std::optional<ImuCalibration> read_calibration(std::istream& file) {
  JsonValue json;
  JsonValue::Read(file, json);
  ImuCalibration calibration;
  if (!read_transform(json.Get("accelerometer"), calibration.accel)) return std::nullopt;
  if (!read_transform(json.Get("gyroscope"), calibration.gyro)) return std::nullopt;
  return calibration;
}

// What `read` makes of the file; nothing when the file cannot be loaded.
template <typename Read>
auto load(const std::optional<std::string>& path, ResourceLocation location, Read read) {
  decltype(read(std::declval<std::istream&>())) content;
  if (!path) return content;
  try {
    content = read(*GetResourceManager()->Load(*path, location));
  } catch (const std::exception& error) {
    ZELL_LOG(console, debug, "IMU file left out: {}", error.what());
  }
  return content;
}

}  // namespace

ImuCapture::ImuCapture(const std::optional<std::string>& samples_path,
                       const std::optional<std::string>& calibration_path, bool looping, bool enabled,
                       ResourceLocation location)
    : enabled_(enabled), looping_(looping) {
  if (!enabled_) return;
  calibration_ = load(calibration_path, location, read_calibration);
  samples_ = load(samples_path, location, read_samples);
  ZELL_LOG(console, info, "IMU Enabled");
  ZELL_LOG(console, info, "Loaded IMU file with {} samples", samples_.size());
  ZELL_LOG(console, info, "IMU calibration loaded: {}", calibration_.has_value());
}

std::optional<ImuSample> ImuCapture::next_sample() {
  if (finished_ || samples_.empty()) return std::nullopt;
  const ImuSample& sample = samples_[next_];
  if (next_ > 0) {
    int64_t step, total;  // the times come from a file: one that no clock can show covers no time
    if (!__builtin_sub_overflow(sample.device_us, samples_[next_ - 1].device_us, &step) &&
        !__builtin_add_overflow(elapsed_, step, &total))
      elapsed_ = total;
  }
  if (++next_ == samples_.size()) {
    next_ = 0;
    finished_ = !looping_;
  }
  return sample;
}

}  // namespace zell::fake
