#include "tracking/evaluator/ImageCopy.h"

#include <gmock/gmock.h>

#include <stdexcept>

namespace zell {
namespace {

using testing::ElementsAreArray;

TEST(ImageCopy, PutsEveryPixelInItsPlace) {
  const uint8_t a[] = {1, 2, 3}, b[] = {4, 5, 255}, c[] = {7, 8, 9};
  struct Case {
    std::vector<const uint8_t*> images;
    ImageLayout layout;
    std::vector<float> expected;
  };
  const Case cases[] = {{{a, b}, ImageLayout::NHWC, {1, 4, 2, 5, 3, 255}},
                        {{a, b, c}, ImageLayout::NHWC, {1, 4, 7, 2, 5, 8, 3, 255, 9}},
                        {{a, b}, ImageLayout::NCHW, {1, 2, 3, 4, 5, 255}}};
  for (const Case& test : cases) {
    const auto size = static_cast<int32_t>(test.expected.size());
    const auto floats = make_tensor({size}, ElementType::Float32), bytes = make_tensor({size}, ElementType::UInt8);
    copy_images(test.images, 3, test.layout, floats->tensor);
    copy_images(test.images, 3, test.layout, bytes->tensor);
    const auto* values = static_cast<const float*>(floats->tensor.data);
    EXPECT_THAT(std::vector<float>(values, values + size), ElementsAreArray(test.expected));
    EXPECT_THAT(bytes->storage, ElementsAreArray(test.expected));
  }
  EXPECT_THROW(copy_images({a}, 3, ImageLayout::NHWC, make_tensor({3}, ElementType::Int8)->tensor), std::runtime_error);
}

}  // namespace
}  // namespace zell
