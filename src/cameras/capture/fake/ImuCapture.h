// The motion sensor data of a recording.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "data/ImuSample.h"
#include "foundation/config/ResourceManager.h"

namespace zell::fake {

// Hands out the samples of a CSV file one by one. Files that are missing or damaged give fewer samples or no
// calibration, never an error. It has no lock: its owner makes one call at a time.
class ImuCapture {
 public:
  // Without `enabled` nothing is read.
  ImuCapture(const std::optional<std::string>& samples_path, const std::optional<std::string>& calibration_path,
             bool looping, bool enabled, ResourceLocation location);

  bool enabled() const { return enabled_; }
  std::optional<ImuCalibration> calibration() const { return calibration_; }
  std::optional<ImuSample> next_sample();  // empty at the end of the recording
  // Device time, in microseconds, that the samples handed out so far have covered.
  int64_t elapsed() const { return elapsed_; }

 private:
  std::vector<ImuSample> samples_;
  std::optional<ImuCalibration> calibration_;
  bool enabled_;
  bool looping_;
  bool finished_ = false;
  size_t next_ = 0;
  int64_t elapsed_ = 0;
};

}  // namespace zell::fake
