// Plays a .bin2 recording.
#pragma once

#include <optional>
#include <string>

#include "cameras/recording/Bin2Recording.h"
#include "cameras/recording/IVideoCapture.h"
#include "foundation/config/ResourceManager.h"

namespace zell::fake {

class Bin2Capture final : public IVideoCapture {
 public:
  // Without a playback rate the recorded one is used. Throws when the recording cannot be read.
  Bin2Capture(const std::string& recording, bool looping, ResourceLocation location,
              std::optional<double> playback_fps);

  uint64_t timestamp() const override { return timestamp_; }
  double fps() const override { return fps_; }
  double recorded_fps() const override { return recorded_fps_; }
  bool set_fps(double fps) override;
  Size frame_size() const override;
  uint8_t image_count() const override { return recording_.num_cameras; }
  // Throws "Unsupported" for a frame with camera poses of its own: no calibration that is read here takes them.
  bool read(cv::Mat& image, bool& illuminated) override;
  std::shared_ptr<const Calibration> calibration() const override { return calibration_; }
  IlluminationPattern illumination_pattern() const override;
  Matrix4f head_pose() const override { return head_pose_; }

 private:
  double measure_fps() const;
  uint64_t recorded_interval(size_t frame) const;  // microseconds before the frame

  const kr::Bin2Recording recording_;
  const bool looping_;
  std::shared_ptr<const Calibration> calibration_;
  double recorded_fps_, fps_;
  uint64_t timestamp_ = 0;
  uint64_t frames_read_ = 0;
  Matrix4f head_pose_ = Matrix4f::Identity();
};

}  // namespace zell::fake
