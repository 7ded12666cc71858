/*
 * Holds a stack of camera images in one continuous block and finds where each camera's image
 * starts in it.
 */
#include "data/ImageFrame.h"

#include <utility>

namespace zell {

ImageFrame::ImageFrame(cv::Mat&& image) : ImageFrame(std::move(image), false, 2, {}, {}, {}) {}

ImageFrame::ImageFrame(cv::Mat&& image, bool dark, uint8_t image_count, std::vector<uint32_t>&& exposure,
                       std::vector<uint32_t>&& gain, std::vector<uint32_t>&& alpha)
    : image_(std::move(image)),
      image_count_(image_count),
      exposure_(std::move(exposure)),
      gain_(std::move(gain)),
      alpha_(std::move(alpha)),
      dark_(dark) {
  // Rows with gaps between them, as in a view of a larger image, would break the fixed step of
  // camera_images().
  if (!image_.isContinuous()) image_ = image_.clone();
}

std::vector<uint8_t*> ImageFrame::camera_images() const {
  std::vector<uint8_t*> images(image_count_);
  // Also keeps an image count of zero from reaching the division below.
  if (images.empty()) return images;
  // A stack 640 wide and 960 high with two images gives 307200 bytes each, so camera 1 starts at
  // byte 307200.
  const size_t camera_size = static_cast<size_t>(width()) * height() / image_count_;
  for (size_t camera = 0; camera < images.size(); ++camera) images[camera] = image_.data + camera * camera_size;
  return images;
}

}  // namespace zell
