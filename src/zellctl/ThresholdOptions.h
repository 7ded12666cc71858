#pragma once

// The threshold subcommand: hands two confidences, between 0 and 1, to every device.
struct ThresholdOptions {
  float acquire = 0;
  float release = 0;
};

void RunThreshold(const ThresholdOptions& options);
