#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

// The config subcommand: tells a setting of the server, or changes it when a value is given.
struct ConfigOptions {
  enum Action : int32_t { None, Orientation, ImagesStreaming, Tracking, ImageMasking };

  Action action = None;
  std::optional<std::string> device_serial;  // which device, when there are several
  std::optional<std::string> orientation_value;
  std::optional<std::string> streaming_value;
  std::optional<std::string> tracking_value;
  std::vector<float> mask_values;  // lower, upper, left, right, and perhaps the grey level
};

void RunConfigAction(const ConfigOptions& options);
