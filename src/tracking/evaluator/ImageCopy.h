// Puts camera images into a model's image tensor.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "tracking/execution/Tensor.h"

namespace zell {

// Where the images of one pixel lie: side by side (height, width, channel) or one image behind the other.
enum class ImageLayout { NHWC, NCHW };

// Each image has `pixels` bytes and becomes one channel; the values stay 0 to 255. The tensor must have room for all.
// Throws std::runtime_error when it holds neither bytes nor floats.
void copy_images(const std::vector<const uint8_t*>& images, size_t pixels, ImageLayout layout, const Tensor& target);

}  // namespace zell
