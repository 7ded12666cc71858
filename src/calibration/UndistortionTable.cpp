/*
 * Fills a 64 by 64 grid of image positions for each camera, choosing the way by the calibration's
 * dynamic type. A ZellCalibration is asked ray by ray, while the fisheye and KbRad4 models supply
 * their grids themselves. Everything else gets a table that is computed once, from an ideal lens
 * curve bent to pass through nine measured anchors.
 */
#include "calibration/UndistortionTable.h"

#include <Eigen/LU>
#include <algorithm>
#include <cmath>

#include "calibration/FisheyeCalibration.h"
#include "calibration/KbRad4.h"
#include "calibration/ZellCalibration.h"
#include "foundation/log/Logger.h"

namespace {

using Table = UndistortionTables::value_type;

constexpr int size = undistortion_table_size;

// Index 0 gives -3.9375 and index 63 gives 3.9375. The grid steps over zero, as indices 31 and 32
// give -0.0625 and 0.0625, so IdealPosition can divide by the radius.
float RayCoordinate(int index) {
  return -3.9375f + 0.125f * static_cast<float>(index);
}

void FillLegacyTable(Table& table, const ZellCalibration& calibration, uint32_t camera) {
  const auto& image = calibration.image();
  float* entry = table.data();
  for (int row = 0; row < size; ++row) {
    for (int column = 0; column < size; ++column, entry += 2) {
      const cv::Point2f pixel = calibration.RectilinearToPixel({RayCoordinate(column), RayCoordinate(row)}, camera);
      // The half pixel turns a pixel centre into a position in the image: in a width of 640, pixel
      // 0 becomes 0.5 / 640.
      entry[0] = (pixel.x + 0.5f) / image.width;
      entry[1] = 1 - (pixel.y + 0.5f) / image.height;
    }
  }
}

struct Anchor {
  int row, column;
  Eigen::RowVector2d position;
};

// Measured positions of a wide lens that the fixed table keeps.
const Anchor anchors[] = {{0, 0, {0.1525, 0.8459}},  {0, 1, {0.1586, 0.8510}},   {0, 2, {0.1649, 0.8562}},
                          {0, 62, {0.8400, 0.8496}}, {0, 63, {0.8460, 0.8444}},  {31, 0, {0.0256, 0.5073}},
                          {31, 1, {0.0276, 0.5076}}, {63, 62, {0.8378, 0.1465}}, {63, 63, {0.8438, 0.1516}}};
constexpr int anchor_count = std::size(anchors);

// An ideal fisheye lens that runs close by the anchors.
Eigen::RowVector2d IdealPosition(int row, int column) {
  const double x = RayCoordinate(column), y = RayCoordinate(row);
  const double radius = std::hypot(x, y), angle = std::atan(radius);
  const double scale = (0.4124 - 0.0311 * angle * angle) * angle / radius;
  return {0.4989 + scale * x, 0.4988 - scale * y};
}

// How far an anchor's correction reaches: it halves about every three cells.
double Influence(const Anchor& anchor, int row, int column) {
  return std::exp(-std::hypot(anchor.row - row, anchor.column - column) / 4);
}

// Neighbouring anchors overlap, those one cell apart by exp(-1/4) or about 0.78, so adding up
// their raw errors would overshoot. Solving for the corrections first makes the weighted sum at
// each anchor equal that anchor's error.
Table MakeFixedTable() {
  Eigen::Matrix<double, anchor_count, anchor_count> influences;
  Eigen::Matrix<double, anchor_count, 2> errors;
  for (int i = 0; i < anchor_count; ++i) {
    errors.row(i) = anchors[i].position - IdealPosition(anchors[i].row, anchors[i].column);
    for (int j = 0; j < anchor_count; ++j) influences(i, j) = Influence(anchors[j], anchors[i].row, anchors[i].column);
  }
  const Eigen::Matrix<double, anchor_count, 2> corrections = influences.partialPivLu().solve(errors);

  Table table;
  float* entry = table.data();
  for (int row = 0; row < size; ++row) {
    for (int column = 0; column < size; ++column) {
      Eigen::RowVector2d position = IdealPosition(row, column);
      for (int i = 0; i < anchor_count; ++i) position += Influence(anchors[i], row, column) * corrections.row(i);
      // Horizontal comes before vertical, and both are held to the same bounds. The lower one is
      // the horizontal position of the anchor at row 31, column 0.
      for (double value : position) *entry++ = std::clamp(static_cast<float>(value), 0.0256f, 0.9721f);
    }
  }
  return table;
}

const Table& FixedTable() {
  static const Table table = MakeFixedTable();
  return table;
}

}  // namespace

std::shared_ptr<UndistortionTables> GenerateUndistortionTable(
    const std::shared_ptr<const zell::Calibration>& calibration, bool both_cameras) {
  // make_shared zeroes the arrays, so a table that no branch below fills reads as zeros.
  auto tables = std::make_shared<UndistortionTables>();
  // A cast of a null pointer gives null, so an empty calibration falls through to the fixed table.
  if (const auto* legacy = dynamic_cast<const ZellCalibration*>(calibration.get())) {
    ZELL_LOG(console, info, "Generating ZellCalibration Distortion Matrix");
    FillLegacyTable((*tables)[0], *legacy, 0);
    if (both_cameras) FillLegacyTable((*tables)[1], *legacy, 1);
  } else if (const auto* fisheye = dynamic_cast<const zell::FisheyeCalibration*>(calibration.get())) {
    ZELL_LOG(console, info, "Generating FisheyeCalibration Distortion Matrix");
    // Both tables are filled here whatever `both_cameras` says.
    for (uint32_t i = 0; i < 2; ++i) std::ranges::copy(fisheye->model().Grid(i, size, size), (*tables)[i].begin());
  } else if (const auto* radial = dynamic_cast<const kr::KbRad4*>(calibration.get())) {
    ZELL_LOG(console, info, "Generating KbRad4 Distortion Matrix");
    const uint32_t cameras = static_cast<uint32_t>(std::min<size_t>(radial->cameras().size(), 2));
    for (uint32_t i = 0; i < cameras; ++i) radial->fill_undistortion_table(i, (*tables)[i], size, size);
  } else {
    ZELL_LOG(console, info, "Generating Hardcoded Distortion Matrix");
    (*tables)[0] = FixedTable();
    if (both_cameras) (*tables)[1] = FixedTable();
  }
  return tables;
}
