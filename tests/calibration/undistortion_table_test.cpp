/*
 * Checks the lookup tables that undo lens distortion. A table holds 64 by 64 entries for a camera,
 * and an entry is a spot in the distorted image, given as fractions of its width and height with y
 * flipped. The tests build tables through TablesOf, read them with Entry, and compare them with
 * pixels that the calibration itself computes or with fixed numbers. IsEmpty tells whether the
 * second camera's table was filled.
 */
#include "calibration/UndistortionTable.h"

#include "Examples.h"
#include "calibration/FlatCalibration.h"

namespace {

// Entries lie row by row with x and y side by side, so row 5, column 40 starts at float 2 * (64 *
// 5 + 40) = 720.
cv::Point2f Entry(const UndistortionTables& tables, int camera, int row, int column) {
  const float* entry = &tables[camera][2 * (64 * row + column)];
  return {entry[0], entry[1]};
}

template <typename Model>
std::shared_ptr<UndistortionTables> TablesOf(const Model& calibration, bool both_cameras) {
  // The caller's calibration outlives the call, so the pointer need not own it.
  return GenerateUndistortionTable({std::shared_ptr<void>(), &calibration}, both_cameras);
}

bool IsEmpty(const UndistortionTables& tables, int camera) {
  return std::ranges::all_of(tables[camera], [](float value) { return value == 0; });
}

}  // namespace

TEST(UndistortionTable, FollowsTheLegacyLens) {
  const ZellCalibration calibration = ExampleZell();
  const auto tables = TablesOf(calibration, true);
  // The grid spans -4 to 4 and is sampled at cell centres: column 32 gives 32.5 / 8 - 4 = 0.0625,
  // and row 0 gives 0.5 / 8 - 4 = -3.9375.
  const cv::Point2f pixel = calibration.RectilinearToPixel({0.0625f, -3.9375f}, 1);
  EXPECT_FLOAT_EQ(Entry(*tables, 1, 0, 32).x, (pixel.x + 0.5f) / 640);
  EXPECT_FLOAT_EQ(Entry(*tables, 1, 0, 32).y, 1 - (pixel.y + 0.5f) / 240);
  EXPECT_TRUE(IsEmpty(*TablesOf(calibration, false), 1));
}

TEST(UndistortionTable, FollowsTheFisheyeLens) {
  // With 640 by 480 pixels, column 40 gives 40.5 * 10 - 0.5 = 404.5 and row 5 gives 5.5 * 7.5 -
  // 0.5 = 40.75.
  const auto tables = TablesOf(ExampleFisheye(), false);
  // The table spans the image: this entry stands for the undistorted pixel (404.5, 40.75).
  EXPECT_NEAR(Entry(*tables, 0, 5, 40).x, 0.614722, 1e-5);
  EXPECT_NEAR(Entry(*tables, 0, 5, 40).y, 0.860684, 1e-5);
  // The second table is filled here although both_cameras is false; with the legacy lens the same
  // flag leaves it at zero.
  EXPECT_FALSE(IsEmpty(*tables, 1));
}

TEST(UndistortionTable, FollowsTheRadialLens) {
  const kr::KbRad4 pair({ExampleKbRad4Camera(), ExampleKbRad4Camera(-0.064f)});
  const auto tables = TablesOf(pair, false);
  const cv::Point2f pixel = pair.RectilinearToPixel({-3.9375f, -3.9375f}, 1);
  // Unlike the legacy lens, this one gets no half pixel added before the division.
  EXPECT_FLOAT_EQ(Entry(*tables, 1, 0, 0).x, pixel.x / 640);
  EXPECT_FLOAT_EQ(Entry(*tables, 1, 0, 0).y, 1 - pixel.y / 480);
  EXPECT_TRUE(IsEmpty(*TablesOf(kr::KbRad4({ExampleKbRad4Camera()}), true), 1));  // there is no second camera
}

TEST(UndistortionTable, IsFixedWithoutALens) {
  const auto tables = GenerateUndistortionTable(nullptr, true);
  EXPECT_EQ((*tables)[0], (*tables)[1]);
  EXPECT_EQ(*tables, *TablesOf(zell::FlatCalibration({1}, "F"), true));
  EXPECT_TRUE(IsEmpty(*GenerateUndistortionTable(nullptr, false), 1));

  const std::tuple<int, int, cv::Point2f> known[] = {
      {0, 0, {0.1525f, 0.8459f}},  {0, 1, {0.1586f, 0.8510f}},   {0, 2, {0.1649f, 0.8562f}},
      {0, 62, {0.8400f, 0.8496f}}, {0, 63, {0.8460f, 0.8444f}},  {31, 0, {0.0256f, 0.5073f}},
      {31, 1, {0.0276f, 0.5076f}}, {63, 62, {0.8378f, 0.1465f}}, {63, 63, {0.8438f, 0.1516f}}};
  for (const auto& [row, column, position] : known)
    EXPECT_LT(cv::norm(Entry(*tables, 0, row, column) - position), 5e-5) << row << ", " << column;

  for (int row = 0; row < 64; ++row) {
    for (int column = 1; column < 64; ++column) {
      const cv::Point2f step = Entry(*tables, 0, row, column) - Entry(*tables, 0, row, column - 1);
      // Along a row x must grow, while y may rise or fall, hence the absolute value. From column 0
      // to 1 of row 0, x grows by 0.1586 - 0.1525 = 0.0061.
      EXPECT_TRUE(step.x > 0 && step.x < 0.06 && std::abs(step.y) < 0.06) << row << ", " << column;
    }
  }
  const auto [least, greatest] = std::ranges::minmax((*tables)[0]);
  EXPECT_GE(least, 0.0256f);
  EXPECT_LE(greatest, 0.9721f);
}
