// The mathematics of one fisheye stereo pair, on top of OpenCV's fisheye module.
#pragma once

#include <array>
#include <cstdint>
#include <opencv2/core/matx.hpp>
#include <opencv2/core/types.hpp>
#include <vector>

#include "data/Matrix4f.h"

namespace zell {

// Undistorts one pixel and turns its ray: OpenCV's undistortPoints without the costs of an array.
cv::Point2f UndistortFisheyePoint(cv::Point2f pixel, const cv::Matx33f& camera_matrix, const cv::Vec4f& distortion,
                                  const cv::Matx33f& rotation);

struct FisheyeCamera {
  float fx = 0, fy = 0, cx = 0, cy = 0;  // pixels
  std::array<float, 4> distortion = {};  // k1 to k4
  std::array<float, 3> rotation = {};    // axis times angle in radians
};

// Never changes after construction. Camera 0 is the left one; every other index means the right one.
class FisheyeUndistortionModel {
 public:
  FisheyeUndistortionModel(uint32_t width, uint32_t height, const FisheyeCamera& left, const FisheyeCamera& right);

  cv::Point2f PixelToRectilinear(cv::Point2f pixel, uint32_t camera) const;
  cv::Point2f RectilinearToPixel(cv::Point2f ray, uint32_t camera) const;
  Matrix4f ScaleOffsetMatrix() const;
  // The undistorted image as pairs (u, 1 - v) of relative positions in the camera's image, row by row.
  std::vector<float> Grid(uint32_t camera, int columns, int rows) const;

 private:
  struct Optics {
    explicit Optics(const FisheyeCamera& camera);

    cv::Matx33f matrix;
    cv::Vec4f distortion;
    cv::Matx33f rotation;
    cv::Vec3f inverse_rotation;  // as a rotation vector
  };
  const Optics& optics(uint32_t camera) const { return cameras_[camera == 0 ? 0 : 1]; }

  uint32_t width_, height_;
  std::array<Optics, 2> cameras_;
};

}  // namespace zell
