// The camera calibration on its way from the device to the model.
#pragma once

#include <cstddef>
#include <optional>
#include <vector>

#include "calibration/Calibration.h"
#include "foundation/threads/Mutex.h"

namespace zell {

// Any thread may bring a calibration; the evaluator takes it over between two frames. A developer may lay another one
// into "calibration.json" of the bin directory: it is compared with the device's and logged, and never reaches a model.
class CalibrationValues {
 public:
  // The model has room for that many values.
  explicit CalibrationValues(size_t capacity) : capacity_(capacity) {}

  // False, with a log line, when the calibration has more values. Throws for an unreadable developer's file.
  bool set(const Calibration& calibration);
  // The newest calibration since the last call.
  std::optional<std::vector<float>> take();

 private:
  std::vector<float> load_override(size_t expected_size);

  const size_t capacity_;
  Mutex mutex_;
  std::optional<std::vector<float>> pending_ ZELL_GUARDED_BY(mutex_);
  std::vector<float> override_ ZELL_GUARDED_BY(mutex_);  // stays when the file goes
};

}  // namespace zell
