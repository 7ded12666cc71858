// A whole .bin2 recording in memory.
#pragma once

#include <array>
#include <cstdint>
#include <opencv2/core/mat.hpp>
#include <optional>
#include <string>
#include <vector>

namespace kr {

class CborMetaMap;

// Complete after construction; the constructor throws std::runtime_error for whatever it cannot read.
class Bin2Recording {
 public:
  struct FrameMetadata {
    uint64_t exposure = 0;
    uint64_t pulse_width = 0;
    uint64_t timestamp = 0;  // microseconds
    uint64_t frame_number = 0;
    uint32_t gain = 0;
    bool illuminated = false;
    std::optional<std::array<float, 16>> head_pose;
    std::optional<std::vector<std::array<float, 16>>> extrinsics;  // one per camera
  };

  explicit Bin2Recording(const std::string& path) { parse(path); }

  std::vector<cv::Mat> images;        // of all cameras, stacked
  std::vector<FrameMetadata> frames;  // as many as images
  std::string calibration;            // JSON text
  uint64_t num_frames = 0;
  uint32_t frame_width = 0;
  uint32_t frame_height = 0;  // of one camera image
  uint8_t num_cameras = 0;
  bool visible_light_filtering = false;

 private:
  void parse(const std::string& path);
  void read_header(const CborMetaMap& header);
};

}  // namespace kr
