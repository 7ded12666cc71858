/*
 * Checks that a stereo calibration survives its changes of form and refuses damaged input. The
 * same example calibration is built from a sealed binary block plus image data, or from JSON, and
 * as_vector serves as the common form in which two calibrations are compared. The refusal tests
 * damage one part of a good input and look at the type or text of the exception. The rest pins
 * down the camera geometry and the effect of turning the device by 180 degrees.
 */
#include <cstring>

#include "Examples.h"

using testing::ElementsAre;

TEST(ZellCalibration, RefusesDamagedBlocks) {
  // Damages a fresh example block and returns the text of the resulting exception. Sealing again
  // after the damage renews the checksum, so that a check behind the checksum gets its turn.
  const auto refusal = [](auto damage, bool seal) {
    SerializedCalibration block = ExampleBlock();
    damage(block);
    if (seal) CalibrationBlockSeal(block);
    return ThrownText<calibration_exception>([&] { ZellCalibration(block, ExampleImage()); });
  };
  EXPECT_EQ(refusal([](auto& block) { block.signature[0] = 'X'; }, false),
            "Unexpected header signature for the calibration");
  // The same wrong version is reported as a bad checksum while unsealed and as a bad version once
  // sealed, so the checksum has to be tested before the version.
  EXPECT_EQ(refusal([](auto& block) { block.version = 129; }, false),
            "Fatal error: Corrupt calibration data (Incorrect checksum)");
  EXPECT_EQ(refusal([](auto& block) { block.version = 129; }, true),
            "Fatal error: Corrupt calibration data (Incorrect version)");
  // Version 128 is still accepted and 129 is not, which pins the upper limit.
  EXPECT_EQ(refusal([](auto& block) { block.version = 128; }, true), "nothing of this type thrown");
}

TEST(ZellCalibration, EveryFormReadsBackToTheSameCalibration) {
  const SerializedCalibration block = ExampleBlock();
  const ZellCalibration calibration = ExampleZell();

  const zell::CalibrationBinary binary = calibration.to_binary();
  // The block is followed by six floats of image data that start at byte 156: 156 + 6 * 4 = 180.
  ASSERT_EQ(binary.blob.size(), 180u);
  EXPECT_EQ(std::memcmp(binary.blob.data(), &block, sizeof(block)), 0);
  // Four offsets, x and y for either camera, come before the two scales.
  float image[6];
  std::memcpy(image, &binary.blob[156], sizeof(image));
  EXPECT_THAT(image, ElementsAre(-320, -240, -318, -242, 1, 2));

  // Going through text and back shows that the printed numbers carry enough digits, because the
  // vectors are then compared for exact equality.
  const zell::JsonValue json = ParseJson(calibration.to_json().ToString());
  EXPECT_EQ(ZellCalibration(json, 640, 240).as_vector(), calibration.as_vector());
  EXPECT_EQ(json.Get("left").Get("extrinsics").Get("rotation").At(0).AsFloat(), 0.01f);  // the block's last
}

TEST(ZellCalibration, RefusesJsonThatLacksParts) {
  const auto changed = [](std::string_view from, std::string_view to) {
    std::string text = ExampleZell().to_json().ToString();
    // If the text is not found, replace throws std::out_of_range, which some checks below expect
    // anyway. The lookup therefore has to be reported on its own, or those checks would pass for
    // the wrong reason.
    const size_t place = text.find(from);
    EXPECT_NE(place, std::string::npos) << from;
    return ParseJson(text.replace(place, from.size(), to));
  };
  const auto refusal = [&](std::string_view from, std::string_view to) {
    return ThrownText<std::runtime_error>([&] { ZellCalibration(changed(from, to), 640, 240); });
  };
  EXPECT_EQ(refusal(R"("name":"zell")", R"("name":7)"), "ZellCalibration cannot be deserialised from: 7");
  EXPECT_EQ(refusal(R"("img_scale":[1.000000,2.000000])", R"("img_scale":1)"), "Not an array");
  // std::out_of_range is a logic_error, which the refusal helper does not catch, so this case and
  // the next ones use EXPECT_THROW.
  EXPECT_THROW(ZellCalibration(changed(R"("img_scale":[1.000000,2.000000])", R"("img_scale":[1])"), 640, 240),
               std::out_of_range);
  EXPECT_THROW(ZellCalibration(changed(R"("x0")", R"("x9")"), 640, 240), std::out_of_range);
  EXPECT_THROW(ZellCalibration(changed(R"("left")", R"("middle")"), 640, 240), std::exception);
  EXPECT_THROW(ZellCalibration(changed(R"("version":2)", R"("version":129)"), 640, 240), calibration_exception);
}

TEST(ZellCalibration, TensorHoldsBothCameras) {
  const std::vector<float> tensor = ExampleZell().as_vector();
  // Three shared values are followed by 34 for either camera: 3 + 2 * 34 = 71. The first focal
  // length is at index 5, so the second is at 5 + 34 = 39.
  ASSERT_EQ(tensor.size(), 71u);
  EXPECT_THAT(std::vector(tensor.begin(), tensor.begin() + 21),
              ElementsAre(0.5f, 40, 1, -320, -240, 200, 0.02f, -0.03f, 0.01f, 0.01f, 0.002f, 3, -2, 0.15f, 0.02f,
                          0.001f, 0.01f, 0.002f, 0.0001f, 0.0005f, -0.0004f));
  EXPECT_EQ(tensor[39], 210);
}

TEST(ZellCalibration, KnowsWhereItsCamerasStand) {
  const ZellCalibration calibration = ExampleZell();
  // The baseline of 40 mm is given in micrometres, while the matrices below place the cameras half
  // of it, 20 mm, to either side of the origin.
  EXPECT_EQ(calibration.get_baseline_um(), 40000);
  EXPECT_EQ(calibration.get_extrinsic_matrix(0)(0, 3), -20);
  EXPECT_EQ(calibration.get_extrinsic_matrix(1)(0, 3), 20);
  EXPECT_EQ(calibration.get_transform_to_origin(zell::OriginCamZero),
            Rows({1, 0, 0, -20, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}));
  EXPECT_FALSE(calibration.get_transform_to_origin(2));
  // Maps the range -4 to 4 onto the image of 640 by 240: 80 * -4 + 320 = 0 and 80 * 4 + 320 = 640,
  // and likewise 30 * 4 + 120 = 240.
  EXPECT_EQ(calibration.get_scale_offset_matrix(0), Rows({80, 0, 0, 320, 0, 1, 0, 0, 0, 0, 30, 120, 0, 0, 0, 1}));
  // A camera index out of range gives an empty matrix here but an exception from
  // PixelToRectilinear, and callers have to expect both.
  EXPECT_TRUE(calibration.get_camera_matrix(2).empty());
  EXPECT_THROW(calibration.PixelToRectilinear({0, 0}, 2), std::out_of_range);
  EXPECT_THROW(calibration.get_extrinsic_matrices(), std::runtime_error);
}

TEST(ZellCalibration, TurningTwiceRestoresTheLenses) {
  ZellCalibration calibration = ExampleZell();
  calibration.Rotate180(std::nullopt);
  const zell::JsonValue turned = calibration.to_json();
  // The cameras change sides, so the left one now has the focal length 210 that belonged to the
  // right one.
  EXPECT_EQ(turned.Get("left").Get("intrinsics").Get("f").AsFloat(), 210);
  EXPECT_EQ(turned.Get("left").Get("intrinsics").Get("offset").At(0).AsFloat(), 3);  // -1 - (-4)
  EXPECT_EQ(turned.Get("left").Get("img_offset").At(0).AsFloat(), -320);

  // The second turn is given the original image offsets, so the result can be compared with the
  // untouched example image.
  calibration.Rotate180(Eigen::Vector4f(-320, -240, -318, -242));
  SerializedCalibration expected = ExampleBlock();
  // Turning leaves extrinsics.f equal to intrinsics.f, which a second turn does not undo. The
  // expected block gets the same change and must then be sealed again, or its constructor would
  // refuse the checksum.
  for (CameraCalibration& camera : expected.cameras) camera.extrinsics.f = camera.intrinsics.f;
  CalibrationBlockSeal(expected);
  EXPECT_EQ(calibration.as_vector(), ZellCalibration(expected, ExampleImage()).as_vector());
}
