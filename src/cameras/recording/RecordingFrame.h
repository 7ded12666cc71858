// What a recording holds: one header and its frames.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace kr {

struct RecordingHeader {
  int32_t num_cameras = 0;
  int32_t frame_height = 0;  // of one camera image
  int32_t frame_width = 0;
  std::string calibration;  // the device's, as JSON text
  bool visible_light_filtering = false;
};

// Moved through the recorder, never copied.
struct RecordingFrame {
  std::vector<uint8_t> pixels;  // the camera images one below the other, camera 0 on top
  uint8_t illuminated = 0;
  uint64_t exposure = 0;
  uint64_t frame_number = 0;
  uint64_t timestamp = 0;  // microseconds
  uint64_t pulse_width = 0;
  uint32_t gain = 0;
  std::optional<std::array<float, 16>> head_pose;
  std::optional<std::vector<float>> extrinsics;  // 16 per camera
};

}  // namespace kr
