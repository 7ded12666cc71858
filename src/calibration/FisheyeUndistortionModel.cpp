#include "calibration/FisheyeUndistortionModel.h"

#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>

#include "calibration/RotationVector.h"

namespace zell {

FisheyeUndistortionModel::Optics::Optics(const FisheyeCamera& camera) {
  const auto& [k1, k2, k3, k4] = camera.distortion;
  lens = {camera.fx, camera.fy, camera.cx, camera.cy, 0, k1, k2, k3, k4};
  rotation = RotationMatrix(Eigen::Vector3f(camera.rotation.data()));
}

FisheyeUndistortionModel::FisheyeUndistortionModel(uint32_t width, uint32_t height, const FisheyeCamera& left,
                                                   const FisheyeCamera& right)
    : width_(width), height_(height), cameras_{Optics(left), Optics(right)} {}

cv::Point2f FisheyeUndistortionModel::PixelToRectilinear(cv::Point2f pixel, uint32_t camera) const {
  return optics(camera).lens.Undistort(pixel, optics(camera).rotation);
}

cv::Point2f FisheyeUndistortionModel::RectilinearToPixel(cv::Point2f ray, uint32_t camera) const {
  return optics(camera).lens.Project(TurnRay(optics(camera).rotation.transpose(), ray));
}

Matrix4f FisheyeUndistortionModel::ScaleOffsetMatrix() const {
  const float width = static_cast<float>(width_), height = static_cast<float>(height_);
  Matrix4f matrix;
  matrix << width / 8, 0, 0, width / 2,  //
      0, height / 8, 0, height / 2,      //
      0, 0, 1, 0,                        //
      0, 0, 0, 1;
  return matrix;
}

std::vector<float> FisheyeUndistortionModel::Grid(uint32_t camera, int columns, int rows) const {
  std::vector<float> grid(2 * static_cast<size_t>(columns) * rows);
  if (width_ == 0 || height_ == 0) return grid;

  const FisheyeLens& lens = optics(camera).lens;
  const cv::Matx33f matrix(lens.fx, 0, lens.cx, 0, lens.fy, lens.cy, 0, 0, 1);
  const cv::Vec4f distortion(lens.k1, lens.k2, lens.k3, lens.k4);
  cv::Mat x, y;
  cv::fisheye::initUndistortRectifyMap(matrix, distortion, cv::Matx33f::eye(), matrix, cv::Size(width_, height_),
                                       CV_32FC1, x, y);
  cv::resize(x, x, cv::Size(columns, rows), 0, 0, cv::INTER_LINEAR);
  cv::resize(y, y, cv::Size(columns, rows), 0, 0, cv::INTER_LINEAR);
  for (int row = 0; row < rows; ++row) {
    for (int column = 0; column < columns; ++column) {
      float* entry = &grid[2 * (static_cast<size_t>(row) * columns + column)];
      entry[0] = x.at<float>(row, column) / static_cast<float>(width_);
      entry[1] = 1 - y.at<float>(row, column) / static_cast<float>(height_);
    }
  }
  return grid;
}

}  // namespace zell
