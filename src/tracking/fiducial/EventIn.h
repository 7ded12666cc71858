// A camera image on its way to the marker tracker.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <utility>

#include "calibration/Calibration.h"
#include "foundation/events/Event.h"

namespace kr::fiducial {

// Goes stale 20 ms after it was made, so that a slow tracker only sees recent frames.
struct EventIn final : zell::Event {
  EventIn(std::shared_ptr<const zell::Calibration> calibration_, const cv::Mat& image_, int64_t timestamp_)
      : calibration(std::move(calibration_)), image(image_), timestamp(timestamp_) {}

  int64_t remaining_lifetime() const override {
    return std::chrono::nanoseconds(created + std::chrono::milliseconds(20) - std::chrono::steady_clock::now()).count();
  }

  const std::shared_ptr<const zell::Calibration> calibration;
  const cv::Mat image;      // of one camera: 8 bits, one channel, continuous
  const int64_t timestamp;  // of the frame, microseconds since the epoch
  const std::chrono::steady_clock::time_point created = std::chrono::steady_clock::now();
};

}  // namespace kr::fiducial
