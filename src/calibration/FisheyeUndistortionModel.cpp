/*
 * Pairs each camera's lens with its rotation matrix and maps points through both. A pixel is
 * undistorted and then turned; a ray is turned back and then projected.
 */
#include "calibration/FisheyeUndistortionModel.h"

#include "calibration/RotationVector.h"

namespace zell {

FisheyeUndistortionModel::Optics::Optics(const FisheyeCamera& camera) {
  const auto& [k1, k2, k3, k4] = camera.distortion;
  // The zero is the skew, which FisheyeCamera does not carry.
  lens = {camera.fx, camera.fy, camera.cx, camera.cy, 0, k1, k2, k3, k4};
  rotation = RotationMatrix(Eigen::Vector3f(camera.rotation.data()));
}

FisheyeUndistortionModel::FisheyeUndistortionModel(uint32_t width, uint32_t height, const FisheyeCamera& left,
                                                   const FisheyeCamera& right)
    : width_(width), height_(height), cameras_{Optics(left), Optics(right)} {}

cv::Point2f FisheyeUndistortionModel::PixelToRectilinear(cv::Point2f pixel, uint32_t camera) const {
  return optics(camera).lens.Undistort(pixel, optics(camera).rotation);
}

// The transpose of a rotation is its inverse, so this undoes the turn that PixelToRectilinear
// applied.
cv::Point2f FisheyeUndistortionModel::RectilinearToPixel(cv::Point2f ray, uint32_t camera) const {
  return optics(camera).lens.Project(TurnRay(optics(camera).rotation.transpose(), ray));
}

// Maps -4 to 0 and 4 to the full size on each axis: for a width of 640, 80 * -4 + 320 = 0 and 80 *
// 4 + 320 = 640.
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
  std::vector<float> grid;
  grid.reserve(2 * static_cast<size_t>(columns) * rows);
  const FisheyeLens& lens = optics(camera).lens;
  const float width = static_cast<float>(width_), height = static_cast<float>(height_);
  // The pixel at the middle of a cell, when the image is divided into so many.
  const auto middle = [](int cell, int cells, float size) {
    // Pixel centres lie at whole numbers, hence the final half. With 4 cells over 8 pixels, cell 0
    // gives 0.5, midway between pixels 0 and 1.
    return (static_cast<float>(cell) + 0.5f) * size / static_cast<float>(cells) - 0.5f;
  };
  for (int row = 0; row < rows; ++row) {
    // The undistorted view borrows the lens's own focal lengths and principal point, and the
    // camera's rotation is not applied.
    const float y = (middle(row, rows, height) - lens.cy) / lens.fy;
    for (int column = 0; column < columns; ++column) {
      const cv::Point2f pixel = lens.Project({(middle(column, columns, width) - lens.cx) / lens.fx, y});
      grid.insert(grid.end(), {pixel.x / width, 1 - pixel.y / height});
    }
  }
  return grid;
}

}  // namespace zell
