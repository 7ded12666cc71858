// One camera's lens in OpenCV's fisheye model, for single points.
#pragma once

#include <Eigen/Core>
#include <opencv2/core/types.hpp>

namespace zell {

// Gives what cv::fisheye::projectPoints and undistortPoints give. Those are made for arrays: with one point, a call
// costs several times the mathematics. Rays are (x/z, y/z), z being the optical axis.
struct FisheyeLens {
  float fx = 0, fy = 0, cx = 0, cy = 0;  // pixels
  float skew = 0;                        // used by Project only
  float k1 = 0, k2 = 0, k3 = 0, k4 = 0;

  cv::Point2f Project(cv::Point2f ray) const;
  // Sees no farther than a distorted angle of 90 degrees. Where the lens cannot be inverted, the ray is (-1e6, -1e6).
  cv::Point2f Undistort(cv::Point2f pixel, const Eigen::Matrix3f& rotation) const;
};

cv::Point2f TurnRay(const Eigen::Matrix3f& rotation, cv::Point2f ray);

}  // namespace zell
