/*
 * Pins the exact bytes of the frames sent to pages, the factors by which images are shrunk, and
 * the origins that count as local.
 */
#include "server/control_server/TelemetryFrames.h"

#include <gtest/gtest.h>

#include <opencv2/core/mat.hpp>

#include "server/control_server/ImageScale.h"
#include "server/control_server/Origin.h"

namespace {

std::string bytes(std::initializer_list<int> values) {
  return {values.begin(), values.end()};
}

TEST(TelemetryFrames, HaveTheirBytes) {
  const uint8_t padded[] = {1, 2, 99, 3, 4, 99};
  // A type byte, rows and columns as big-endian 32-bit numbers, then the pixels. The matrix has a
  // step of 3 for 2 columns, so both 99s are padding and must not be sent.
  const std::string image = bytes({1, 0, 0, 0, 2, 0, 0, 0, 2, 1, 2, 3, 4});
  EXPECT_EQ(image_frame(cv::Mat(2, 2, CV_8U, const_cast<uint8_t*>(padded), 3)), image);

  const float patch[] = {0, 255, 10, 20};
  // The patch comes in column by column and goes out row by row: 0, 255, 10, 20 becomes 0, 10,
  // 255, 20. The header before it takes 14 bytes, which is all an empty patch has.
  EXPECT_EQ(patch_frame(1, 2, 2, patch, 4, 7), bytes({2, 7, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 2, 0, 10, 255, 20}));
  EXPECT_EQ(patch_frame(0, 0, 0, nullptr, 0, 7).size(), 14u);

  const float pose[] = {1, -2};
  EXPECT_EQ(hand_pose_frame(pose, 2), bytes({3, 0, 0, 0, 2, 0x3F, 0x80, 0, 0, 0xC0, 0, 0, 0}));
}

TEST(ImageScale, HalvesImagesUntilTheyAreSmall) {
  // In the last case 10 columns times 200 / 3201 is about 0.6, yet one column must remain.
  const struct {
    int rows, columns;
    float factor;
    int scaled_columns, scaled_rows;
  } cases[] = {{240, 640, 0.5f, 320, 120},
               {400, 1280, 0.25f, 320, 100},
               {200, 400, 1, 400, 200},
               {4000, 100, 0.05f, 5, 200},
               {3201, 10, 200 / 3201.0f, 1, 200}};
  ImageScale scale;
  EXPECT_EQ(scale.Apply(cv::Mat::zeros(4000, 100, CV_8U)).rows, 4000) << "off at first";
  scale.SetEnabled(true);
  for (const auto& expected : cases) {
    const cv::Mat scaled = scale.Apply(cv::Mat::zeros(expected.rows, expected.columns, CV_8U));
    EXPECT_EQ(scaled.cols, expected.scaled_columns) << expected.rows;
    EXPECT_NEAR(scaled.rows, expected.scaled_rows, 1) << expected.rows;
    EXPECT_FLOAT_EQ(scale.factor(), expected.factor);
  }
  scale.SetEnabled(false);
  EXPECT_EQ(scale.factor(), 1);
}

TEST(Origin, OnlyPagesOfThisMachineComeIn) {
  for (const char* origin : {"", "file://", "http://localhost", "https://LOCALHOST:8080", "http://127.0.0.1:80",
                             "ws://127.1.2.3", "http://[::1]:1024"})
    EXPECT_TRUE(is_local_origin(origin)) << origin;
  // Local names count as the whole host: before an @ they are user information, and before
  // .example.com a subdomain.
  for (const char* origin : {"null", "http://example.com", "http://localhost.example.com",
                             "http://127.0.0.1.example.com", "http://127.0.0.1:80@example.com",
                             "http://localhost@example.com", "http://[::2]", "http://10.0.0.1", "http://"})
    EXPECT_FALSE(is_local_origin(origin)) << origin;
}

}  // namespace
