// What a sample hand looks like from the cameras: a soft bright shape, flat and parallel to the images.
#pragma once

#include <array>
#include <opencv2/core.hpp>

namespace samples {

// The 28 joints relative to the palm's middle, in millimetres and in the order of the evaluator.
std::array<cv::Point3f, 28> joints(bool left);

// One pixel for each millimetre of x and z; the palm's middle is the pixel (hand_image_centre, hand_image_centre).
cv::Mat hand_image(bool left);
constexpr int hand_image_centre = 128;

}  // namespace samples
