// The mathematics of one fisheye stereo pair.
#pragma once

#include <array>
#include <cstdint>
#include <vector>

#include "calibration/FisheyeLens.h"
#include "data/Matrix4f.h"

namespace zell {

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

    FisheyeLens lens;
    Eigen::Matrix3f rotation;
  };
  const Optics& optics(uint32_t camera) const { return cameras_[camera == 0 ? 0 : 1]; }

  uint32_t width_, height_;
  std::array<Optics, 2> cameras_;
};

}  // namespace zell
