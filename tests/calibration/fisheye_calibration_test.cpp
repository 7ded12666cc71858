/*
 * Checks a fisheye calibration of two cameras: its JSON and list forms, its refusals, its derived
 * matrices and its printed text. The tests share no state; they begin with the common example or
 * with a small JSON text. For the round trips, as_vector is the yardstick: a calibration is
 * rebuilt from another form and the two vectors must be equal, float for float.
 */
#include "calibration/FisheyeCalibration.h"

#include "Examples.h"

using testing::ElementsAre;
using zell::FisheyeCalibration;

TEST(FisheyeCalibration, EveryFormReadsBackToTheSameCalibration) {
  const FisheyeCalibration calibration = ExampleFisheye();
  // The baseline in millimetres comes first, then eleven values for each camera: two focal
  // lengths, the principal point, four distortion coefficients and a rotation vector, 23 in all.
  EXPECT_THAT(calibration.as_vector(),
              ElementsAre(64, 280, 281, 320, 240, 0.05f, -0.01f, 0.002f, -0.0005f, 0.01f, -0.02f, 0.005f,  //
                          282, 283, 322, 238, 0.04f, -0.02f, 0.003f, -0.0004f, -0.01f, 0.02f, 0.003f));

  const FisheyeCalibration from_json(ParseJson(calibration.to_json().ToString()), 640, 480);
  EXPECT_EQ(from_json.as_vector(), calibration.as_vector());

  const zell::CalibrationBinary binary = calibration.to_binary();
  EXPECT_FALSE(binary.has_blob);
  const FisheyeCalibration from_lists(640, 480, binary.left, binary.right);
  EXPECT_EQ(from_lists.as_vector(), calibration.as_vector());
}

TEST(FisheyeCalibration, RefusesWhatItCannotRead) {
  // The message ends with the two lengths, left before right, so 11 is the list that is too short.
  EXPECT_EQ(ThrownText<std::runtime_error>(
                [] { FisheyeCalibration(640, 480, std::vector<float>(11), std::vector<float>(12)); }),
            "Incorrect calibration format, attempted deserialisation of fisheyecalibration from coefficients: 11 12");
  // The name is a list here, and the message quotes whatever stood in its place.
  EXPECT_EQ(ThrownText<std::runtime_error>([] { FisheyeCalibration(ParseJson(R"({"name": [1]})"), 640, 480); }),
            "FisheyeCalibration cannot be deserialised from: [1]");

  // Only the left camera varies. An absent member has to give out_of_range, while for a value of
  // the wrong kind any standard exception will do.
  const auto with_left = [](const char* left) {
    return ParseJson(std::string(R"({"name": "fisheye", "right": {}, "left": )") + left + "}");
  };
  EXPECT_THROW(FisheyeCalibration(with_left("3"), 640, 480), std::exception);
  EXPECT_THROW(FisheyeCalibration(with_left("{}"), 640, 480), std::out_of_range);
  EXPECT_THROW(FisheyeCalibration(with_left(R"({"intrinsics": 1, "extrinsics": {}})"), 640, 480), std::exception);
}

TEST(FisheyeCalibration, EveryIndexButZeroIsTheRightCamera) {
  const FisheyeCalibration calibration = ExampleFisheye();
  EXPECT_THAT(calibration.get_camera_matrix(5), ElementsAre(282, 0, 322, 0, 283, 238, 0, 0, 1));
  EXPECT_THAT(calibration.get_distortion_coefficients(5), ElementsAre(0.04f, -0.02f, 0.003f, -0.0004f));
  // Each camera stands half the baseline from the middle: 64 / 2 = 32 mm, the left one on the
  // negative side. The baseline itself is reported in micrometres, 64 * 1000.
  EXPECT_EQ(calibration.get_extrinsic_matrix(0)(0, 3), -32);
  EXPECT_EQ(calibration.get_extrinsic_matrix(5)(0, 3), 32);
  EXPECT_EQ(calibration.get_baseline_um(), 64000);
  EXPECT_EQ(calibration.get_scale_offset_matrix(0), Rows({80, 0, 0, 320, 0, 60, 0, 240, 0, 0, 1, 0, 0, 0, 0, 1}));
}

TEST(FisheyeCalibration, PrintsForPeople) {
  // Only the beginning is pinned down, up to the heading of the right camera.
  EXPECT_THAT(ExampleFisheye().pretty_print(),
              testing::StartsWith("\nFish Eye Calibration\nLeft Camera\n\tFocal lengths\n\t\tX: 280\n\t\tY: 281\n"
                                  "\tPrinciple Point (320,240)\n\tDistortion coefficients\n\t\t0.05\n\t\t-0.01\n"
                                  "\t\t0.002\n\t\t-0.0005\n\tRotation Vector\n\t\t[0.01,-0.02,0.005]\nRight Camera\n"));
}
