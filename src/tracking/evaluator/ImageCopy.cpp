#include "tracking/evaluator/ImageCopy.h"

#include <algorithm>
#include <stdexcept>
#include <string>

namespace zell {

namespace {

// All channels in one loop: one pass over the target, which the compiler turns into vector code.
template <typename T>
void interleave_pair(const uint8_t* __restrict first, const uint8_t* __restrict second, size_t pixels,
                     T* __restrict target) {
  for (size_t pixel = 0; pixel < pixels; ++pixel) {
    target[2 * pixel] = first[pixel];
    target[2 * pixel + 1] = second[pixel];
  }
}

template <typename T>
void interleave(const std::vector<const uint8_t*>& images, size_t pixels, T* target) {
  if (images.size() == 2) return interleave_pair(images[0], images[1], pixels, target);
  for (size_t channel = 0; channel < images.size(); ++channel)
    for (size_t pixel = 0; pixel < pixels; ++pixel) target[pixel * images.size() + channel] = images[channel][pixel];
}

template <typename T>
void copy_as(const std::vector<const uint8_t*>& images, size_t pixels, ImageLayout layout, T* target) {
  if (layout == ImageLayout::NHWC) return interleave(images, pixels, target);
  for (const uint8_t* image : images) target = std::copy(image, image + pixels, target);
}

}  // namespace

void copy_images(const std::vector<const uint8_t*>& images, size_t pixels, ImageLayout layout, const Tensor& target) {
  if (target.element_type == ElementType::UInt8)
    copy_as(images, pixels, layout, static_cast<uint8_t*>(target.data));
  else if (target.element_type == ElementType::Float32)
    copy_as(images, pixels, layout, static_cast<float*>(target.data));
  else
    throw std::runtime_error("Could not write image to tensor, invalid input tensor type: " +
                             std::string(to_string(target.element_type)));
}

}  // namespace zell
