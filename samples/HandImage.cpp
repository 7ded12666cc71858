/*
 * Turns the resting hand of the test models into joints in millimetres around the palm's middle,
 * and draws those same joints as a blurred picture in which x gives the column and z the row.
 */
#include "samples/HandImage.h"

#include <opencv2/imgproc.hpp>
#include <vector>

#include "tests/models/HandModel.h"

namespace samples {

std::array<cv::Point3f, 28> joints(bool left) {
  const cv::Point3f palm(left ? -100.0f : 100.0f, 200, 0);
  // x, y and z lie in a row, so joint 2 starts at value 6.
  const auto metres = test_models::resting_joints(left);
  std::array<cv::Point3f, 28> joints;
  for (size_t i = 0; i < joints.size(); ++i)
    joints[i] = cv::Point3f(metres[3 * i], metres[3 * i + 1], metres[3 * i + 2]) * 1000 - palm;
  return joints;
}

cv::Mat hand_image(bool left) {
  constexpr int finger_width = 17, blur = 4;
  const cv::Scalar skin(220);
  const auto hand = joints(left);
  const auto pixel = [&hand](int joint) {
    return cv::Point(cvRound(hand[joint].x), cvRound(hand[joint].z)) + cv::Point(hand_image_centre, hand_image_centre);
  };
  cv::Mat image = cv::Mat::zeros(2 * hand_image_centre, 2 * hand_image_centre, CV_8UC1);
  // Three segments join four of each finger's five joints: finger 1 runs from joint 5 to joint 8.
  for (int finger = 0; finger < 5; ++finger)
    for (int joint = 5 * finger; joint < 5 * finger + 3; ++joint)
      cv::line(image, pixel(joint), pixel(joint + 1), skin, finger_width, cv::LINE_AA);
  const std::vector<cv::Point> palm = {pixel(0), pixel(5), pixel(10), pixel(15), pixel(20), pixel(25), pixel(24)};
  cv::fillConvexPoly(image, palm, skin, cv::LINE_AA);
  cv::GaussianBlur(image, image, {}, blur);
  return image;
}

}  // namespace samples
