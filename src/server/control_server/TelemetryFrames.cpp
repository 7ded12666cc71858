#include "server/control_server/TelemetryFrames.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <opencv2/core/mat.hpp>

#include "data/HandRecords.h"
#include "foundation/json/JsonValue.h"
#include "foundation/metrics/StatsCounter.h"
#include "foundation/streams/BigEndian.h"

namespace {

enum class FrameKind : uint8_t { Image = 1, Patch = 2, HandPose = 3 };

std::string image_header(int32_t width, int32_t height) {
  std::string frame;
  frame.reserve(9 + static_cast<size_t>(width) * height);
  frame.push_back(static_cast<char>(FrameKind::Image));
  zell::append_big_endian<uint32_t>(frame, width);
  zell::append_big_endian<uint32_t>(frame, height);
  return frame;
}

}  // namespace

std::string image_frame(int32_t width, int32_t height, const uint8_t* pixels) {
  std::string frame = image_header(width, height);
  frame.append(reinterpret_cast<const char*>(pixels), static_cast<size_t>(width) * height);
  return frame;
}

std::string image_frame(const cv::Mat& image) {
  if (image.isContinuous()) return image_frame(image.cols, image.rows, image.data);
  std::string frame = image_header(image.cols, image.rows);
  for (int row = 0; row < image.rows; ++row) frame.append(image.ptr<char>(row), image.cols);
  return frame;
}

std::string patch_frame(uint32_t count, uint32_t length, uint32_t depth, const float* values, size_t value_count,
                        uint8_t index) {
  std::string frame{static_cast<char>(FrameKind::Patch), static_cast<char>(index)};
  zell::append_big_endian<uint32_t>(frame, count);
  zell::append_big_endian<uint32_t>(frame, length);
  zell::append_big_endian<uint32_t>(frame, depth);
  if (value_count == 0) return frame;

  const auto [lowest, highest] = std::minmax_element(values, values + value_count);
  const float offset = *lowest;
  const float step = (*highest - offset) / 255;
  for (size_t k = 0; k < depth; ++k) {
    for (size_t i = 0; i < count; ++i) {
      for (size_t j = 0; j < length; ++j) {
        const float value = values[k + i * depth + j * count * depth];
        frame.push_back(step > 0 ? static_cast<char>(static_cast<uint32_t>((value - offset) / step)) : '\0');
      }
    }
  }
  return frame;
}

std::string hand_pose_frame(const float* values, size_t count) {
  std::string frame{static_cast<char>(FrameKind::HandPose)};
  frame.reserve(5 + 4 * count);
  zell::append_big_endian<uint32_t>(frame, count);
  for (size_t i = 0; i < count; ++i) zell::append_big_endian(frame, std::bit_cast<uint32_t>(values[i]));
  return frame;
}

std::string frame_metrics_text(const kr::TrackingHands& hands) {
  const auto counter = [](const char* name) { return zell::JsonValue(StatsCounter::instance().value(name)); };
  zell::JsonValue::Hash metrics{
      {"tracking_dropped_frame", counter("tracking::dropped_frame")},
      {"tracking_frame_id", hands.frame_id},
      {"tracking_frame_timestamp", counter("tracking::frame_timestamp")},
      {"tracking_framerate", double{hands.frame_rate}},
      {"tracking_input_latency", counter("tracking::input_latency")},
      {"tracking_latency", counter("tracking::latency")},
      {"tracking_model_duration", counter("evaluator::duration")},
      {"tracking_processed_frame", counter("tracking::processed_frame")},
  };
  return zell::JsonValue(zell::JsonValue::Hash{{"status", 0}, {"type", "FrameMetrics"}, {"value", std::move(metrics)}})
      .ToString();
}
