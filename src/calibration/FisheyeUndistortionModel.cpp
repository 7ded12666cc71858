#include "calibration/FisheyeUndistortionModel.h"

#include <opencv2/calib3d.hpp>
#include <opencv2/imgproc.hpp>

namespace zell {

cv::Point2f UndistortFisheyePoint(cv::Point2f pixel, const cv::Matx33f& camera_matrix, const cv::Vec4f& distortion,
                                  const cv::Matx33f& rotation) {
  cv::Point2f ray;
  cv::Mat result(1, 1, CV_32FC2, &ray);  // of the right size and type already, so OpenCV writes into the point
  cv::fisheye::undistortPoints(cv::Mat(1, 1, CV_32FC2, &pixel), result, camera_matrix, distortion, rotation);
  return ray;
}

FisheyeUndistortionModel::Optics::Optics(const FisheyeCamera& camera)
    : matrix(camera.fx, 0, camera.cx, 0, camera.fy, camera.cy, 0, 0, 1),
      distortion(camera.distortion.data()),
      inverse_rotation(-cv::Vec3f(camera.rotation.data())) {
  cv::Rodrigues(cv::Vec3f(camera.rotation.data()), rotation);
}

FisheyeUndistortionModel::FisheyeUndistortionModel(uint32_t width, uint32_t height, const FisheyeCamera& left,
                                                   const FisheyeCamera& right)
    : width_(width), height_(height), cameras_{Optics(left), Optics(right)} {}

cv::Point2f FisheyeUndistortionModel::PixelToRectilinear(cv::Point2f pixel, uint32_t camera) const {
  const Optics& lens = optics(camera);
  return UndistortFisheyePoint(pixel, lens.matrix, lens.distortion, lens.rotation);
}

cv::Point2f FisheyeUndistortionModel::RectilinearToPixel(cv::Point2f ray, uint32_t camera) const {
  const Optics& lens = optics(camera);
  cv::Point3f point(ray.x, ray.y, 1);
  cv::Point2f pixel;
  cv::Mat result(1, 1, CV_32FC2, &pixel);
  cv::fisheye::projectPoints(cv::Mat(1, 1, CV_32FC3, &point), result, lens.inverse_rotation, cv::Vec3f(), lens.matrix,
                             lens.distortion);
  return pixel;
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

  const Optics& lens = optics(camera);
  cv::Mat x, y;
  cv::fisheye::initUndistortRectifyMap(lens.matrix, lens.distortion, cv::Matx33f::eye(), lens.matrix,
                                       cv::Size(width_, height_), CV_32FC1, x, y);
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
