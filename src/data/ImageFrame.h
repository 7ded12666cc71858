// One camera frame on its way from the capture device to the tracker.
#pragma once

#include <cstdint>
#include <opencv2/core/mat.hpp>
#include <vector>

namespace zell {

// The 8-bit images of all cameras of a device, stacked into one with camera 0 on top. The three lists hold one value
// per camera, as the device reports them for this frame.
class ImageFrame {
 public:
  explicit ImageFrame(cv::Mat&& image);
  ImageFrame(cv::Mat&& image, bool dark, uint8_t image_count, std::vector<uint32_t>&& exposure,
             std::vector<uint32_t>&& gain, std::vector<uint32_t>&& alpha);
  virtual ~ImageFrame() = default;

  virtual int height() const { return image_.rows; }  // of the whole stack
  virtual int width() const { return image_.cols; }
  virtual cv::Mat image() const { return image_; }  // shares the pixels
  virtual std::vector<uint8_t*> camera_images() const;

  uint8_t image_count() const { return image_count_; }
  bool is_dark() const { return dark_; }  // taken without illumination
  const std::vector<uint32_t>& exposure() const { return exposure_; }
  const std::vector<uint32_t>& gain() const { return gain_; }
  const std::vector<uint32_t>& alpha() const { return alpha_; }

 private:
  cv::Mat image_;  // always continuous: camera_images steps through it
  uint8_t image_count_;
  std::vector<uint32_t> exposure_, gain_, alpha_;
  bool dark_;
};

}  // namespace zell
