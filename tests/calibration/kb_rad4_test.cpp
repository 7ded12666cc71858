/*
 * Checks the KbRad4 model for any number of cameras: its JSON, blob, device block and tensor
 * forms, its projection, and what it derives from a pair. Small builders make the rigs, varying
 * position, mutual angle or camera count while the lens stays that of the common example. Camera
 * records hold positions in metres in the camera's own axes; matrices and the tensor use legacy
 * axes in millimetres, and several expected values rest on that change. Pairs get a middle,
 * centred cameras and quarter turns, which a rig of three does not.
 */
#include "calibration/KbRad4.h"

#include <cstring>
#include <thread>

#include "Examples.h"

using kr::KbRad4;
using testing::ElementsAre;

namespace {

// Compares bits, so a lost sign of zero or a changed last digit counts as a difference, which ==
// on the floats could miss.
bool SameRecord(const KbRad4::Camera& a, const KbRad4::Camera& b) {
  return std::memcmp(&a, &b, sizeof(a)) == 0;
}

KbRad4::Camera At(float tx, float ty, float tz) {
  KbRad4::Camera camera = ExampleKbRad4Camera(tx);
  camera.ty = ty, camera.tz = tz;
  return camera;
}

// Two cameras turned against each other by `angle` about the optical axis.
KbRad4 TurnedPair(float angle) {
  // Only the upper left two by two block of the rotation changes, to cos, -sin, sin, cos. The
  // second camera also stands 64 mm aside, so the pair has a baseline.
  KbRad4::Camera second = ExampleKbRad4Camera(-0.064f);
  second.r11 = second.r22 = std::cos(angle);
  second.r21 = std::sin(angle);
  second.r12 = -second.r21;
  return KbRad4({ExampleKbRad4Camera(), second});
}

// All cameras are identical, for tests in which only their number matters.
KbRad4 Rig(size_t cameras) {
  return KbRad4(std::vector(cameras, ExampleKbRad4Camera()));
}

// The count and the number of bytes behind it are independent, so that a blob can claim something
// it does not hold. The records are all zeros.
std::vector<uint8_t> Blob(uint64_t count, size_t record_bytes) {
  std::vector<uint8_t> blob(sizeof(count) + record_bytes);
  std::memcpy(blob.data(), &count, sizeof(count));
  return blob;
}

}  // namespace

TEST(KbRad4, EveryFormReadsBackToTheSameCalibration) {
  const KbRad4 calibration = TurnedPair(0.5f);

  const KbRad4 from_json(ParseJson(calibration.to_json().ToString()), 640, 480);
  const zell::CalibrationBinary binary = calibration.to_binary();
  EXPECT_EQ(binary.blob.size(), 8 + 2 * 92u);
  const KbRad4 from_binary(binary.blob);
  for (const KbRad4* read : {&from_json, &from_binary}) {
    ASSERT_EQ(read->cameras().size(), 2u);
    for (size_t i = 0; i < 2; ++i) EXPECT_TRUE(SameRecord(read->cameras()[i], calibration.cameras()[i]));
  }

  // The same state is built here step by step from a device block. The update calls come after
  // both the cameras and the image size have been set.
  KbRad4 from_device;
  from_device.set_device_cameras(calibration.Serialize());
  from_device.set_image_size(640, 480);
  from_device.update_extrinsic_matrices();
  from_device.update_stereographic_maps();
  EXPECT_EQ(from_device.get_distortion_coefficients(1), calibration.get_distortion_coefficients(1));
  // The block stores a rotation vector, so the matrix is computed anew and can differ in its last
  // digits.
  EXPECT_THAT(from_device.get_extrinsic_matrix(1), IsNear(calibration.get_extrinsic_matrix(1), 1e-5));
  EXPECT_EQ(from_device.get_scale_offset_matrix(1), calibration.get_scale_offset_matrix(1));
}

TEST(KbRad4, DeviceBlockHasItsOwnOrder) {
  const SerializedCalibration block = TurnedPair(0.5f).Serialize();
  EXPECT_EQ(block.version, 3);
  EXPECT_TRUE(CalibrationBlockChecksumOk(block));
  float words[17];
  std::memcpy(words, &block.cameras[1], sizeof(words));
  // Here fx and fy stand at places 0 and 3 with zeros between them, followed by the principal
  // point. The rotation vector fills places 11 to 13, where a turn of 0.5 about the optical axis
  // is (0, 0, 0.5), and the position in metres comes last.
  EXPECT_THAT(words, ElementsAre(280, 0, 0, 281, 318, 242, 0, 0.05f, -0.01f, 0.002f, -0.0005f, 0, 0,
                                 testing::FloatNear(0.5f, 1e-6f), -0.064f, 0, 0));
  EXPECT_EQ(ThrownText<std::runtime_error>([] { Rig(3).Serialize(); }),
            "Only 2 camera KbRad4 calibrations can be serialized to Kestrover camera format");
}

TEST(KbRad4, MissingNumbersInJsonAreZero) {
  // Text is parsed, true counts as 1, and null, an absent member or a number in place of an object
  // gives zeros. A camera without a rotation therefore has a zero matrix and not identity, while
  // the image size comes from the constructor's arguments.
  const KbRad4 calibration(ParseJson(R"({"cameras": [{}, {"calibration": {"intrinsics": {"affine":
      {"fx": "512.5", "fy": true, "cx": null}}, "extrinsics": {"rotation": 5}}}]})"),
                           640, 480);
  EXPECT_EQ(calibration.cameras()[0].r11, 0);
  EXPECT_EQ(calibration.cameras()[0].width, 640);
  EXPECT_THAT(calibration.get_camera_matrix(1), ElementsAre(512.5f, 0, 0, 0, 1, 0, 0, 0, 1));
}

TEST(KbRad4, RefusesWhatItCannotRead) {
  const auto from_json = [](const char* text) { return [=] { KbRad4(ParseJson(text), 640, 480); }; };
  for (const char* text : {"{}", "3", R"({"cameras": {}})"}) EXPECT_THROW(from_json(text)(), std::exception) << text;
  // The legacy transform is checked even though the camera list beside it is empty.
  for (const char* text : {R"({"cameras": [3]})", R"({"cameras": [], "zell_legacy_transform": [1]})"})
    EXPECT_EQ(ThrownText<std::runtime_error>(from_json(text)), "Value is not a hash") << text;

  // The cases follow the checks: too short for the count, a count of zero, then a size that does
  // not fit. In the last one 92 * 2^62 = 23 * 2^64 wraps to 0, so expected and actual size agree,
  // and comparing them is not enough to refuse it.
  const std::pair<std::vector<uint8_t>, const char*> blobs[] = {
      {std::vector<uint8_t>(7), "Bad size in KbRad4 deserialisation"},
      {Blob(0, 0), "Bad size in KbRad4 deserialisation, zero sized calibration not allowed"},
      {Blob(2, 185), "Bad size in KbRad4 deserialisation, expected 184 bytes got 185"},
      // 92 times the count wraps to 0
      {Blob(uint64_t{1} << 62, 0), "Bad size in KbRad4 deserialisation, expected 0 bytes got 0"}};
  for (const auto& [blob, text] : blobs)
    EXPECT_EQ(ThrownText<std::runtime_error>([&] { KbRad4{std::span(blob)}; }), text);
}

TEST(KbRad4, LegacyTransformFromJsonWins) {
  const auto transform = [](const std::string& member) {
    const std::string text = R"({"cameras": [{}], "zell_legacy_transform": )" + member + "}";
    return KbRad4(ParseJson(text), 640, 480).get_transform_to_origin(zell::OriginZellLegacy);
  };
  // False, zero, "0", empty text and null all mean that no transform was given. An empty object
  // does count as one: its missing numbers are zero and only the last row is filled in.
  for (const char* nothing : {"false", "0", "\"0\"", "\"\"", "null"}) EXPECT_FALSE(transform(nothing)) << nothing;
  EXPECT_EQ(transform("{}"), Rows({0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1}));
  EXPECT_EQ(transform(R"({"rotation": {"r12": 2}, "translation": {"tz": 3}})"),
            Rows({0, 2, 0, 0, 0, 0, 0, 0, 0, 0, 0, 3, 0, 0, 0, 1}));
}

TEST(KbRad4, HalfTurnBetweenCamerasMakesQuarterTurns) {
  // At half a turn, camera 0 gets two and camera 1 one as its rotation value, and an index past
  // the pair gets 0. An angle of 3.0 is not close enough to count.
  const KbRad4 turned = TurnedPair(3.14159265f);
  EXPECT_EQ(turned.get_camera_rotation(0), 2);
  EXPECT_EQ(turned.get_camera_rotation(1), 1);
  EXPECT_EQ(turned.get_camera_rotation(2), 0);
  EXPECT_EQ(TurnedPair(3.0f).get_camera_rotation(0), 0);
  EXPECT_EQ(Rig(3).get_camera_rotation(0), 0);

  std::vector<KbRad4::Camera> cameras = turned.cameras();
  // With a 640 by 480 image, camera 1 maps (x, y) to (479 - y, x), so (100, 50) becomes (429,
  // 100). Camera 0 maps it to (y, 639 - x), which is (50, 539). The focal lengths change places
  // along with the axes.
  for (KbRad4::Camera& camera : cameras) camera.cx = 100, camera.cy = 50;
  const KbRad4 pair(cameras);
  const auto first = pair.rotated_intrinsics(0), second = pair.rotated_intrinsics(1);
  EXPECT_THAT((std::array{second.fx, second.fy, second.cx, second.cy}), ElementsAre(281, 280, 429, 100));
  EXPECT_THAT((std::array{first.cx, first.cy}), ElementsAre(50, 539));
  // The picture of a turned camera is turned with it.
  EXPECT_EQ(pair.RectilinearToPixel({0, 0}, 1), cv::Point2f(429, 100));
  // The last argument switches the quarter turn off and gives the pixel of the unturned picture.
  EXPECT_EQ(pair.RectilinearToPixel({0, 0}, 1, false), cv::Point2f(100, 50));
}

TEST(KbRad4, ProjectsByTheAngleOffTheAxis) {
  KbRad4::Camera camera;
  camera.fx = 200, camera.fy = 300, camera.cx = 320, camera.cy = 240;
  // The distance from the centre is the focal length times the angle: 200 * atan(0.5) = 92.7295,
  // added to 320.
  EXPECT_EQ(KbRad4({camera}).RectilinearToPixel({0.5f, 0}, 0), cv::Point2f(412.729522f, 240));
  // The angle is bent by k1 times its cube: 0.785398 + 0.5 * 0.484473 = 1.027635.
  camera.skew = 0.1f, camera.k1 = 0.5f;
  // atan(1) = 0.785398, bent to 1.027635; 20 of the skew's pixels per unit of y
  const cv::Point2f pixel = KbRad4({camera}).RectilinearToPixel({0, 1}, 0);
  EXPECT_NEAR(pixel.x, 320 + 20.5527, 1e-3);
  EXPECT_NEAR(pixel.y, 240 + 308.2904, 1e-3);
}

TEST(KbRad4, TensorHoldsLegacyPoses) {
  // Going to legacy axes turns metres into millimetres, negates x and swaps y with z: (0.02, 0.01,
  // 0.5) becomes (-20, 500, 10). The tensor holds the camera count, then eleven lens values, nine
  // of rotation and three of position per camera.
  const KbRad4 calibration({At(0.02f, 0.01f, 0.5f)});
  EXPECT_THAT(calibration.as_vector(), ElementsAre(1, 280, 281, 318, 242, 0, 0.05f, -0.01f, 0.002f, -0.0005f, 0, 0,  //
                                                   1, 0, 0, 0, 1, 0, 0, 0, 1, -20, 500, 10));
  EXPECT_THAT(calibration.pretty_print(), testing::StartsWith("The tensor from KbRad4\n1.000000\n280.000000\n"));
  EXPECT_THAT(calibration.get_extrinsic_matrix(0),
              IsNear(Rows({1, 0, 0, -20, 0, 1, 0, 500, 0, 0, 1, 10, 0, 0, 0, 1}), 1e-4));

  const auto updates = TurnedPair(0.5f).get_extrinsic_matrices();
  const std::vector<float> tensor = TurnedPair(0.5f).as_vector();
  ASSERT_EQ(updates.size(), 2u);
  // Each update names the place in the tensor where its pose begins: 1 + 11 = 12 for the first
  // camera, and 23 values later, 35, for the second.
  EXPECT_EQ(updates[0].second, 12);
  EXPECT_EQ(updates[1].second, 35);
  EXPECT_EQ(updates[1].first, std::vector(tensor.begin() + 35, tensor.end()));
}

TEST(KbRad4, MeasuresTheBaseline) {
  const auto baseline = [](float tx) { return KbRad4({At(0, 0, 0), At(tx, 0, 0)}).get_baseline_um(); };
  EXPECT_EQ(baseline(-0.0635f), 63500);
  // Micrometres are cut off, not rounded: 0.04f is about 0.0399999991, which gives 39999.
  EXPECT_EQ(baseline(0.04f), 39999);  // the nearest float lies below
  EXPECT_EQ(baseline(0), 0);
  EXPECT_EQ(Rig(1).get_baseline_um(), 0);
}

TEST(KbRad4, SeesAPairFromItsMiddle) {
  const KbRad4 pair({At(0, 0, 0), At(-0.064f, 0, 0)});
  // The camera at -0.064 m stands at +64 mm in legacy axes, so the middle is at +32 mm. An unknown
  // origin, or a rig that is not a pair, gives no transform.
  EXPECT_THAT(*pair.get_transform_to_origin(zell::OriginZellLegacy),
              IsNear(Rows({1, 0, 0, 32, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1}), 1e-4));
  EXPECT_EQ(pair.get_transform_to_origin(zell::OriginCamZero), zell::Matrix4f::Identity());
  EXPECT_FALSE(pair.get_transform_to_origin(2));
  EXPECT_FALSE(Rig(3).get_transform_to_origin(zell::OriginZellLegacy));

  ASSERT_EQ(pair.centred_cameras().size(), 2u);
  EXPECT_FLOAT_EQ(pair.centred_cameras()[0].tx, 0.032f);
  EXPECT_FLOAT_EQ(pair.centred_cameras()[1].tx, -0.032f);
  EXPECT_TRUE(Rig(3).centred_cameras().empty());

  // Halfway between the two the view would stand on its head, so it is turned about the optical axis.
  const auto centred = TurnedPair(0.5f).centred_cameras();
  // The middle angle is 0.25, so camera 0 is turned by -0.25 against it. The added half turn makes
  // that pi - 0.25, whose cosine is -cos(0.25) and whose sine is sin(0.25).
  EXPECT_NEAR(centred[0].r11, -std::cos(0.25f), 1e-6);
  EXPECT_NEAR(centred[0].r21, std::sin(0.25f), 1e-6);
}

TEST(KbRad4, StereographicMapsAreMadeOnceForAllThreads) {
  const KbRad4 pair({At(0, 0, 0), At(-0.064f, 0, 0)});
  std::vector<cv::Mat> maps, others;
  {
    // The thread is joined at the closing brace, before the results are compared. Equal data
    // pointers show that both callers got the same maps, not merely equal ones.
    std::jthread other([&] { others = pair.get_stereographic_maps(1); });
    maps = pair.get_stereographic_maps(1);
  }
  EXPECT_EQ(maps[0].data, others[0].data);
  ASSERT_EQ(maps[0].size(), cv::Size(384, 384));
  // The first map holds the x and the second the y of the source pixel, addressed by row and
  // column. The centre of the 384 by 384 map looks along the optical axis and so finds the
  // principal point.
  EXPECT_FLOAT_EQ(maps[0].at<float>(192, 192), 318);
  EXPECT_FLOAT_EQ(maps[1].at<float>(192, 192), 242);
  // Halfway to the right edge: atan(4/3) off the axis.
  EXPECT_NEAR(maps[0].at<float>(192, 288), pair.RectilinearToPixel({4.0f / 3, 0}, 1).x, 1e-3);
  EXPECT_NEAR(maps[1].at<float>(192, 288), 242, 1e-3);
  EXPECT_EQ(ThrownText<std::runtime_error>([] { Rig(3).get_stereographic_maps(0); }),
            "Out of bounds access to KbRad4 stereographic maps");
}

TEST(KbRad4, TurningTwiceRestoresThePair) {
  KbRad4 pair = TurnedPair(0.5f);
  const std::vector<KbRad4::Camera> before = pair.cameras();
  pair.Rotate180(std::nullopt);
  // The second camera has changed sides, which proves that one turn does something. Without this
  // check, a Rotate180 that did nothing would pass.
  EXPECT_GT(pair.cameras()[1].tx, 0);
  pair.Rotate180(std::nullopt);
  EXPECT_THAT(pair.cameras()[1].pose(), IsNear(before[1].pose(), 1e-6));
}

TEST(KbRad4, RefusesCamerasItDoesNotHave) {
  // Index 2 is the first one past the pair. The extrinsic matrices answer with a message of their
  // own, the other accessors with out_of_range.
  const KbRad4 pair = Rig(2);
  EXPECT_EQ(ThrownText<std::runtime_error>([&] { pair.get_extrinsic_matrix(2); }),
            "Out of bounds access to KbRad4 extrinsic matrices");
  EXPECT_THROW(pair.get_camera_matrix(2), std::out_of_range);
  EXPECT_THROW(pair.PixelToRectilinear({0, 0}, 2), std::out_of_range);
  EXPECT_THROW(pair.RectilinearToPixel({0, 0}, 2), std::out_of_range);
}
