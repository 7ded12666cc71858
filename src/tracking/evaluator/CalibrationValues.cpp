/*
 * Passes a calibration from the thread that sets it to the thread that takes it, through one slot
 * under a mutex. Setting fills the slot after a check of the size, taking empties it, and a second
 * calibration set before that replaces the first. The override file is looked for on each accepted
 * calibration, but its values end in the log and in override_, not in the slot.
 */
#include "tracking/evaluator/CalibrationValues.h"

#include <filesystem>
#include <fstream>
#include <iterator>
#include <stdexcept>
#include <string>
#include <utility>

#include "foundation/json/JsonValue.h"
#include "foundation/log/Logger.h"
#include "foundation/paths/Directories.h"
#include "tracking/evaluator/PipelineFailure.h"

namespace zell {

namespace {

// Six values to a line.
void pretty_print_calibration(const std::vector<float>& values) {
  constexpr size_t row_length = 6;
  const std::string line_start = "\n        ";
  std::string text = line_start;
  for (size_t i = 0; i < values.size(); ++i) {
    fmt::format_to(std::back_inserter(text), "{:.7f}, ", values[i]);
    // Twelve values break after indices 5 and 11, so a full last row is followed by an empty one.
    if (i % row_length == row_length - 1) text += line_start;
  }
  ZELL_LOG(console, info, "{}", text);
}

std::vector<float> read_override(const std::filesystem::path& path) {
  std::ifstream file(path);
  if (!file) {
    ZELL_LOG(console, error, "Failed to open calibration file (override)");
    throw std::runtime_error("Failed to open calibration file (override)");
  }
  JsonValue document;
  JsonValue::Read(file, document);
  std::vector<float> values;
  for (const JsonValue& value : document.GetArray()) values.push_back(value.AsFloat());
  return values;
}

}  // namespace

bool CalibrationValues::set(const Calibration& calibration) {
  const std::vector<float> values = calibration.as_vector();
  if (values.size() > capacity_) {
    ZELL_LOG(console, error, "tried to set a calibration which was too large for our tensor");
    return false;
  }
  {
    // The lock ends with this block: load_override locks the same mutex itself, and reading its
    // file shouldn't hold up take.
    const MutexLock lock(mutex_);
    pending_ = values;
  }
  const std::vector<float> replacement = load_override(values.size());
  if (replacement.empty()) {
    ZELL_LOG(console, info, "Override Raw Calibration not required, actual Raw Calibration:");
    pretty_print_calibration(values);
  } else if (replacement != values) {
    ZELL_LOG(console, info, "Override Raw Calibration!");
    pretty_print_calibration(replacement);
  }
  return true;
}

std::vector<float> CalibrationValues::load_override(size_t expected_size) {
  const std::filesystem::path path = GetBinDirectory() + "/calibration.json";
  std::error_code ignored;
  if (!std::filesystem::exists(path, ignored)) {
    const MutexLock lock(mutex_);
    return override_;
  }
  ZELL_LOG(console, warning, "Applying calibration override from file");
  std::vector<float> values = read_override(path);
  if (values.size() != expected_size) {
    ZELL_LOG(console, error, "Invalid size for calibration override, expect {} got {}", expected_size, values.size());
    fail_for_developers();
    // An empty result makes set log the device's values, and storing it below forgets an earlier
    // override.
    values.clear();
  }
  const MutexLock lock(mutex_);
  override_ = values;
  return values;
}

std::optional<std::vector<float>> CalibrationValues::take() {
  const MutexLock lock(mutex_);
  // The slot is emptied under the same lock, so each calibration is handed out at most once.
  return std::exchange(pending_, std::nullopt);
}

}  // namespace zell
