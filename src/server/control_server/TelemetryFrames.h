// The byte forms of telemetry. Binary frames begin with their kind; numbers are 32-bit, most significant byte first.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>

namespace cv {
class Mat;
}
namespace kr {
struct TrackingHands;
}

std::string image_frame(int32_t width, int32_t height, const uint8_t* pixels);
std::string image_frame(const cv::Mat& image);

// Values are scaled to bytes between their smallest and largest. Their depth index varies fastest and their length
// index slowest; the frame holds depth blocks of count rows.
std::string patch_frame(uint32_t count, uint32_t length, uint32_t depth, const float* values, size_t value_count,
                        uint8_t index);

std::string hand_pose_frame(const float* values, size_t count);

std::string frame_metrics_text(const kr::TrackingHands& hands);
