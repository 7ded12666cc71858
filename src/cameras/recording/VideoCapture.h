// Plays a .bin recording with its calibration file.
#pragma once

#include <string>

#include "cameras/capture/characteristics/CaptureDeviceCharacteristics.h"
#include "cameras/recording/IVideoCapture.h"
#include "cameras/recording/IdxImages.h"
#include "foundation/config/ResourceManager.h"

namespace zell::fake {

// The recording has images of two cameras. What it says of its own size and rate comes from the characteristics, not
// from the file.
class VideoCapture final : public IVideoCapture {
 public:
  // Without `load_video` the source has a calibration and no frames. Throws when a file cannot be read.
  VideoCapture(const CaptureDeviceCharacteristics& characteristics, const std::string& recording,
               const std::string& calibration, bool looping, bool load_video, ResourceLocation location);

  uint64_t timestamp() const override { return timestamp_; }
  double fps() const override { return fps_; }
  double recorded_fps() const override { return characteristics_.fps; }
  bool set_fps(double fps) override;
  Size frame_size() const override;
  uint8_t image_count() const override { return static_cast<uint8_t>(characteristics_.imageCount); }
  bool read(cv::Mat& image, bool& illuminated) override;  // the timestamp grows even at the end
  std::shared_ptr<const Calibration> calibration() const override { return calibration_; }
  IlluminationPattern illumination_pattern() const override { return illumination_pattern_; }
  Matrix4f head_pose() const override;  // always throws

 private:
  void load_calibration(const std::string& path, ResourceLocation location);
  void load_text_calibration(const std::string& path, ResourceLocation location);
  void load_json_calibration(const std::string& path, ResourceLocation location);
  void load_frames(const std::string& path, ResourceLocation location);
  IlluminationPattern analyse_illumination();
  bool is_illuminated(const cv::Mat& image) const;

  const CaptureDeviceCharacteristics characteristics_;
  const bool looping_;
  double fps_;
  kr::IdxImages images_;
  std::shared_ptr<const Calibration> calibration_;
  uint64_t timestamp_ = 0;
  uint64_t next_image_ = 0;
  IlluminationPattern illumination_pattern_ = IlluminationPattern::NoneLit;
};

}  // namespace zell::fake
