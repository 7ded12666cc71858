/*
 * Checks a calibration that is no more than a list of floats and a name for their format. It is
 * read from JSON and from a binary blob, written back to both, and refused when the input is
 * malformed. The last test asks it lens and pose questions for which it has no data, and expects
 * NaN, zeros, identity or nothing instead of an exception.
 */
#include "calibration/FlatCalibration.h"

#include <cmath>

#include "Examples.h"

using testing::ElementsAre;
using zell::FlatCalibration;

TEST(FlatCalibration, ReadsItsJsonFormAndWritesItBack) {
  const FlatCalibration calibration(ParseJson(R"({"name": "flat", "format": "F", "data": [1, "60.5", true, [2]]})"));
  EXPECT_EQ(calibration.type_name(), "F");
  // Values are converted, not refused: the text "60.5" is parsed, true becomes 1 and a list
  // becomes 0. The value at index 1 doubles as the baseline in millimetres, hence 60500
  // micrometres.
  EXPECT_THAT(calibration.as_vector(), ElementsAre(1, 60.5f, 1, 0));
  EXPECT_EQ(calibration.get_baseline_um(), 60500);
  EXPECT_EQ(calibration.to_json().ToString(),
            R"({"data":[1.000000,60.500000,1.000000,0.000000],"format":"F","name":"flat"})");

  // An empty list is accepted, and a missing format is given the name "null".
  EXPECT_EQ(FlatCalibration(ParseJson(R"({"name": "flat", "data": []})")).type_name(), "null");
}

TEST(FlatCalibration, RefusesOtherJson) {
  const auto refusal = [](const char* text) {
    return ThrownText<std::runtime_error>([&] { FlatCalibration{ParseJson(text)}; });
  };
  EXPECT_EQ(refusal(R"({"name": "fisheye"})"), "FlatCalibration cannot be deserialised from: fisheye");
  EXPECT_EQ(refusal("{}"), "FlatCalibration cannot be deserialised from: null");
  EXPECT_EQ(refusal("5"), "FlatCalibration cannot be deserialised from: null");
  EXPECT_THROW(FlatCalibration(ParseJson(R"({"name": "flat"})")), std::exception);
  EXPECT_THROW(FlatCalibration(ParseJson(R"({"name": "flat", "data": 1})")), std::exception);
}

TEST(FlatCalibration, BinaryFormIsCountValuesAndText) {
  const FlatCalibration calibration({1.0f}, "ab");
  const zell::CalibrationBinary binary = calibration.to_binary();
  EXPECT_EQ(binary.type_id, 2);
  // Eight bytes of little-endian count, the float 1.0 as 00 00 80 3F, then the name with its
  // closing zero.
  EXPECT_THAT(binary.blob, ElementsAre(1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x80, 0x3F, 'a', 'b', 0));

  const FlatCalibration read = FlatCalibration::FromBinary(binary.blob);
  EXPECT_EQ(read.as_vector(), calibration.as_vector());
  EXPECT_EQ(read.type_name(), "ab");
}

TEST(FlatCalibration, RefusesBlobsThatClaimMoreThanTheyHold) {
  // In turn: nothing at all, one byte too few for the count, and two floats claimed where one is
  // present. The last count is 2^62, and 2^62 * 4 = 2^64 wraps, so comparing the byte count alone
  // would let it through.
  const std::vector<std::vector<uint8_t>> blobs = {
      {},
      {0, 0, 0, 0, 0, 0, 0},
      {2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0x80, 0x3F},
      {0, 0, 0, 0, 0, 0, 0, 0x40, 0, 0, 0, 0},  // the byte count wraps to 0
  };
  for (const auto& blob : blobs) EXPECT_THROW(FlatCalibration::FromBinary(blob), std::runtime_error);
}

TEST(FlatCalibration, HasNoLens) {
  const FlatCalibration calibration({1}, "");
  EXPECT_TRUE(std::isnan(calibration.PixelToRectilinear({1, 2}, 0).x));
  EXPECT_TRUE(std::isnan(calibration.RectilinearToPixel({1, 2}, 0).y));
  EXPECT_EQ(calibration.get_distortion_coefficients(7), std::vector<float>(8, 0));
  EXPECT_EQ(calibration.get_baseline_um(), 0);  // too short to hold one
  // The legacy origin is answered with identity, but for camera zero there is no transform at all,
  // which is not the same answer.
  EXPECT_EQ(calibration.get_transform_to_origin(zell::OriginZellLegacy), zell::Matrix4f::Identity());
  EXPECT_FALSE(calibration.get_transform_to_origin(zell::OriginCamZero));
  EXPECT_TRUE(calibration.get_extrinsic_matrices().empty());
}
