// What cameras and tracking may send to whoever watches the server. The control server implements these; without
// one, producers have nobody to call. No send reports failure to its caller.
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

class IImageStreaming {
 public:
  virtual ~IImageStreaming() = default;
  // Producers ask this before they prepare an image.
  virtual bool HasImageSubscribers() = 0;
  virtual void SendTrackingImage(int32_t width, int32_t height, const uint8_t* pixels) = 0;
  virtual void SendTrackingImage(const cv::Mat& image) = 0;  // 8-bit, one channel; scaled when scaling is on
};

class IPatchStreaming {
 public:
  virtual ~IPatchStreaming() = default;
  virtual bool HasPatchSubscribers() = 0;
  virtual void SendPatchImage(uint32_t count, uint32_t length, uint32_t depth, const float* values, size_t value_count,
                              uint8_t index) = 0;
};

class IHandPoseStreaming {
 public:
  virtual ~IHandPoseStreaming() = default;
  virtual void SendHandPoseData(const float* values, size_t count) = 0;
};

class INotificationSender {
 public:
  virtual ~INotificationSender() = default;
  virtual void SendNotification(const std::string& text, bool is_error) = 0;
};

class IFrameMetricsSender {
 public:
  virtual ~IFrameMetricsSender() = default;
  virtual void SendFrameMetrics(const kr::TrackingHands& hands) = 0;
};
