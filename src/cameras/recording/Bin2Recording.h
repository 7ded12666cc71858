// A whole .bin2 recording in memory, its images still compressed: decoded, a minute takes gigabytes.
#pragma once

#include <array>
#include <cstdint>
#include <opencv2/core/mat.hpp>
#include <optional>
#include <span>
#include <string>
#include <vector>

namespace kr {

class CborMetaMap;
class Mp4Track;

// Complete and checked after construction; the constructor throws std::runtime_error for whatever it cannot read.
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

  // The frame's images of all cameras, stacked, in pixels that nobody else holds.
  cv::Mat decode_image(size_t frame) const;

  std::vector<FrameMetadata> frames;
  std::string calibration;  // JSON text
  uint64_t num_frames = 0;
  uint32_t frame_width = 0;
  uint32_t frame_height = 0;  // of one camera image
  uint8_t num_cameras = 0;
  bool visible_light_filtering = false;

 private:
  void parse(const std::string& path);
  void read_header(const CborMetaMap& header);
  void read_frames(Mp4Track& metadata_track, Mp4Track& image_track);
  std::span<const uint8_t> jpeg(size_t frame) const;
  void check_images() const;
  uint64_t image_height() const { return uint64_t{num_cameras} * frame_height; }

  // In one piece, which goes back to the system when the recording is closed. Thousands of small ones would not.
  std::vector<uint8_t> images_;     // JPEG, one behind the other
  std::vector<size_t> image_ends_;  // in images_
};

}  // namespace kr
