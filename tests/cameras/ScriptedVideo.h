// A video source without a file: frames of one grey value each, a fixed time apart.
#pragma once

#include <vector>

#include "calibration/FlatCalibration.h"
#include "cameras/recording/IVideoCapture.h"

// Delivers one frame for each step given to the constructor and then reports the end for good. The
// nth frame has the grey value 50 * n, so tests can tell frames apart; from the sixth on, the
// value saturates at 255.
class ScriptedVideo : public zell::fake::IVideoCapture {
 public:
  explicit ScriptedVideo(std::vector<uint64_t> steps) : steps_(std::move(steps)) {}

  uint64_t timestamp() const override { return timestamp_; }
  double fps() const override { return fps_; }
  double recorded_fps() const override { return 90; }
  // The rate is stored even when it is refused, so fps() returns a zero or negative rate after a
  // failed call.
  bool set_fps(double fps) override {
    fps_ = fps;
    return fps > 0;
  }
  // Two images of 4 by 3 are stacked in one frame, which makes 6 rows.
  zell::Size frame_size() const override { return {4, 6}; }
  uint8_t image_count() const override { return 2; }
  bool read(cv::Mat& image, bool& illuminated) override {
    if (next_ == steps_.size()) return false;
    timestamp_ += steps_[next_++];
    image = cv::Mat(6, 4, CV_8UC1, cv::Scalar(50.0 * static_cast<double>(next_)));
    // Odd frames are lit, starting with the first, whatever the pattern member says.
    illuminated = next_ % 2 == 1;
    return true;
  }
  std::shared_ptr<const zell::Calibration> calibration() const override {
    return std::make_shared<zell::FlatCalibration>(std::vector<float>{1, 40, 3}, "zell");
  }
  zell::fake::IlluminationPattern illumination_pattern() const override { return pattern; }
  zell::Matrix4f head_pose() const override { return zell::Matrix4f::Identity(); }

  // Public so that a test can change it while a device already owns the video.
  zell::fake::IlluminationPattern pattern = zell::fake::IlluminationPattern::Alternating;

 private:
  std::vector<uint64_t> steps_;  // microseconds before each frame
  size_t next_ = 0;
  uint64_t timestamp_ = 0;
  double fps_ = 90;
};
