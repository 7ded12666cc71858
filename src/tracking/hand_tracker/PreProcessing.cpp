/*
 * Changes the pixels of a camera frame in place, or follows them from frame to frame. Turning and
 * swapping keep no state. The mask builds its images from its configuration at the first frame and
 * uses them again until the frame size or the configuration changes. The noise correction only
 * reads the frame and writes to its own reference.
 */
#include "tracking/hand_tracker/PreProcessing.h"

#include <algorithm>
#include <opencv2/core.hpp>
#include <utility>

namespace zell {

void Reorient::apply(ImageFrame& frame) {
  const cv::Mat image = frame.image();
  cv::flip(image, image, -1);
}

void ImageSwap::apply(ImageFrame& frame) {
  const cv::Mat image = frame.image();
  // Counts pixels but moves bytes, so it needs one byte per pixel and rows without gaps.
  const size_t half = image.total() / 2;
  std::swap_ranges(image.data, image.data + half, image.data + image.total() - half);
}

void ImageMask::configure(const MaskConfig& config, std::shared_ptr<const Calibration> calibration) {
  config_ = config;
  calibration_ = std::move(calibration);
  // Emptying it makes the size comparison in apply fail, so that the next frame gets masks with
  // the new settings.
  keep_.release();
}

void ImageMask::apply(ImageFrame& frame) {
  if (config_.upper == 0 && config_.lower == 0 && config_.left == 0 && config_.right == 0) return;
  const cv::Mat image = frame.image();
  if (keep_.size() != image.size()) build(image.size(), std::max<int>(frame.image_count(), 1));
  cv::bitwise_and(image, keep_, image);
  if (config_.grey_level != 0) cv::bitwise_or(image, paint_, image);
}

void ImageMask::build(cv::Size size, int cameras) {
  keep_ = cv::Mat(size, CV_8UC1, cv::Scalar(255));
  const cv::Size camera_size(size.width, size.height / cameras);
  for (int camera = 0; camera < cameras; ++camera)
    camera_mask(camera_size, static_cast<uint32_t>(camera))
        .copyTo(keep_(cv::Rect({0, camera * camera_size.height}, camera_size)));
  paint_ = ~keep_ & cv::Scalar(config_.grey_level);
}

cv::Mat ImageMask::camera_mask(cv::Size size, uint32_t camera) const {
  const auto width = static_cast<float>(size.width), height = static_cast<float>(size.height);
  cv::Mat mask(size, CV_8UC1);
  for (int y = 0; y < size.height; ++y)
    for (int x = 0; x < size.width; ++x) {
      // The edges are fractions of the size: at width 640, left = right = 0.25 covers columns 0 to
      // 159 and 480 to 639.
      const bool covered = x < width * config_.left || x >= (1 - config_.right) * width || y < height * config_.upper ||
                           y >= (1 - config_.lower) * height;
      mask.at<uint8_t>(y, x) = covered ? 0 : 255;
    }
  const int32_t turn = calibration_ ? calibration_->get_camera_rotation(camera) : 0;
  // Only a square image keeps its size when it is turned.
  if (size.width != size.height || (turn != 1 && turn != 2)) return mask;
  cv::Mat turned;
  cv::rotate(mask, turned, turn == 1 ? cv::ROTATE_90_COUNTERCLOCKWISE : cv::ROTATE_90_CLOCKWISE);
  return turned;
}

void NoiseCorrection::apply(ImageFrame& frame) {
  const cv::Mat image = frame.image();
  if (reference_.size() != image.size()) reference_ = cv::Mat::zeros(image.size(), CV_8UC1);
  const uint8_t* pixels = image.data;
  uint8_t* reference = reference_.data;
  // Bytes all along, which lets the compiler work on many pixels at once.
  for (size_t i = 0, count = image.total(); i < count; ++i) {
    const uint8_t now = pixels[i], before = reference[i];
    const uint8_t difference = std::max(now, before) - std::min(now, before);
    const uint8_t mean = (now + before + 1) >> 1;
    // Small changes count as noise. From 100, a new 104 leaves 100, 106 gives the mean 103, and
    // 109 is taken over at once.
    reference[i] = difference > 8 ? now : difference > 4 ? mean : before;
  }
}

}  // namespace zell
