#pragma once

#include <utility>

// The threshold subcommand: hands two confidences, between 0 and 1, to every device.
struct ThresholdOptions {
  std::pair<float, float> confidences;  // to acquire and to release a hand
};

void RunThreshold(const ThresholdOptions& options);
