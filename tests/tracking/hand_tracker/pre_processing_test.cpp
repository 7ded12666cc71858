// What the operations on camera frames do to single pixels.
#include "tracking/hand_tracker/PreProcessing.h"

#include <gtest/gtest.h>

#include <numeric>

#include "calibration/KbRad4.h"

namespace zell {
namespace {

// Pixels 0, 1, 2...
ImageFrame numbered_frame(int rows, int columns) {
  cv::Mat image(rows, columns, CV_8UC1);
  // Numbers are bytes and start again at 0 after 255, so only frames of up to 256 pixels have
  // distinct ones.
  std::iota(image.begin<uint8_t>(), image.end<uint8_t>(), uint8_t{0});
  return ImageFrame(std::move(image));
}

std::vector<int> pixels(const ImageFrame& frame) {
  const cv::Mat image = frame.image();
  return {image.begin<uint8_t>(), image.end<uint8_t>()};
}

TEST(Orientation, TurnsTheStackOrSwapsTheCameras) {
  // Two cameras of two rows each, one above the other. A half turn reverses all pixels, while a
  // swap exchanges rows 0 and 1 with rows 2 and 3 and keeps the order inside them.
  ImageFrame frame = numbered_frame(4, 3);
  Reorient().apply(frame);
  EXPECT_EQ(pixels(frame), (std::vector<int>{11, 10, 9, 8, 7, 6, 5, 4, 3, 2, 1, 0}));
  frame = numbered_frame(4, 3);
  ImageSwap().apply(frame);
  EXPECT_EQ(pixels(frame), (std::vector<int>{6, 7, 8, 9, 10, 11, 0, 1, 2, 3, 4, 5}));
}

ImageFrame grey_frame(int rows, int columns) {
  return ImageFrame(cv::Mat(rows, columns, CV_8UC1, cv::Scalar(9)));
}

TEST(ImageMask, PaintsTheEdgesOfEachCamera) {
  ImageMask mask;
  const auto masked = [&](int rows, int columns) {
    ImageFrame frame = grey_frame(rows, columns);
    mask.apply(frame);
    return pixels(frame);
  };
  // A mask that was never configured paints nothing.
  EXPECT_EQ(masked(4, 2), std::vector<int>(8, 9));
  mask.configure({.lower = 0.25f, .upper = 0, .left = 0.5f, .right = 0, .grey_level = 128}, nullptr);
  // Each camera has 4 rows and 2 columns: a quarter from below is one row, half from the left is
  // one column.
  EXPECT_EQ(masked(8, 2), (std::vector<int>{128, 9, 128, 9, 128, 9, 128, 128, 128, 9, 128, 9, 128, 9, 128, 128}));
  // Now a camera is a single row, of which a quarter rounds down to none; only the left two
  // columns are painted.
  EXPECT_EQ(masked(2, 4), (std::vector<int>{128, 128, 9, 9, 128, 128, 9, 9})) << "frames may change their size";
  mask.configure({.lower = 0, .upper = 0.5f, .left = 0, .right = 0, .grey_level = 0}, nullptr);
  EXPECT_EQ(masked(4, 1), (std::vector<int>{0, 9, 0, 9}));
  mask.configure({}, nullptr);
  EXPECT_EQ(masked(4, 1), std::vector<int>(4, 9));
}

TEST(ImageMask, TurnsWithCamerasThatLieOnTheirSide) {
  kr::KbRad4::Camera turned;
  turned.r11 = turned.r22 = -1;
  ImageMask mask;
  mask.configure({.lower = 0, .upper = 0, .left = 0.5f, .right = 0, .grey_level = 0},
                 std::make_shared<kr::KbRad4>(std::vector{kr::KbRad4::Camera(), turned}));
  ImageFrame frame = grey_frame(4, 2);
  mask.apply(frame);
  // Half from the left lands on the upper row of the first camera. The second is turned the other
  // way round, so there it is the lower row.
  EXPECT_EQ(pixels(frame), (std::vector<int>{0, 0, 9, 9, 9, 9, 0, 0}));
}

TEST(NoiseCorrection, LeavesTheFrameAlone) {
  NoiseCorrection correction;
  // One object takes both widths in turn, so nothing kept from the first frame may disturb the
  // second.
  for (const int columns : {3, 17}) {
    ImageFrame frame = numbered_frame(2, columns);
    const auto before = pixels(frame);
    correction.apply(frame);
    EXPECT_EQ(pixels(frame), before);
  }
}

}  // namespace
}  // namespace zell
