// What an application learns about the cameras of a device: calibrations, from each of their three ways, and images.
#include <gmock/gmock.h>

#include <array>
#include <cmath>
#include <numeric>
#include <vector>

#include "calibration/FlatCalibration.h"
#include "client/images/FlatbufferConversions.h"
#include "tests/CapturedLog.h"
#include "tests/calibration/Examples.h"
#include "tests/client/ScriptedServer.h"
#include "wire/conversions/ZellCProtobuf.h"
#include "wire/image_message/ImageMessage.h"

namespace zell {
namespace {

// The vector moves into a shared owner that is handed over together with its bytes, so the data
// doesn't hang on a local that dies on return.
vek::net::SharedData shared(std::vector<uint8_t> bytes) {
  const auto owner = std::make_shared<const std::vector<uint8_t>>(std::move(bytes));
  return vek::net::share(owner, *owner);
}

// A test calls connect first and add_device next, because the camera functions answer from the
// device that the client knows by then. Tests about images also call want_images before
// send_images.
class Cameras : public testing::Test {
 protected:
  // May be called again within a test: the new application replaces the old one, which is how a
  // test changes the coordinate origin. Taking the device request off the server here means that a
  // list sent later comes after the client has asked for it.
  void connect(uint32_t origin = 0) {
    application = std::make_unique<Application>(server.settings(), 0, origin);
    ZellOpenConnection(handle());
    application->wait_for(eZellEventType_Connection);
    server.next(ScriptedServer::Request::Device);
  }
  // Without a calibration the device has neither a model nor an image size. Positions set only x
  // and y of each translation. Returns once the device event has come, so the caller can query the
  // cameras right away.
  void add_device(const Calibration* calibration = nullptr, const std::vector<float>& camera_positions = {}) {
    Message::Message message = ScriptedServer::event(ScriptedServer::Event::Device);
    Message::Device& device = *message.mutable_event()->mutable_devices()->add_devices();
    device.set_serial_number("A");
    if (calibration) {
      Calibration_ToPB(*device.mutable_calibration(), *calibration);
      device.set_image_width(640);
      device.set_image_height(240);
    }
    for (const float x : camera_positions) {
      Message::Vector& position = *device.mutable_extrinsics()->add_cameras()->mutable_translation();
      position.set_x(x);
      position.set_y(0);
    }
    server.send(message);
    application->wait_for(eZellEventType_Device);
  }
  ZellConnectionHandle handle() const { return application->connection; }

  // The x translation of a column-major 4 x 4 matrix, which is its element 12. The matrix starts
  // out as -1 throughout, so a result of -1 tells that the call wrote nothing.
  float camera_x(uint32_t camera) {
    std::array<float, 16> matrix;
    matrix.fill(-1);
    ZellExtrinsicCameraMatrixByIndex(handle(), camera, matrix.data());
    return matrix[12];
  }

  void want_images() { ZellSetPolicyFlags(handle(), eZellPolicyFlag_Images, 0); }
  // Two images of 2 x 2 pixels: 1 2 3 4 and 5 6 7 8.
  void send_images(const std::optional<CalibrationBinary>& calibration, uint32_t height = 2) {
    std::array<CameraImage, 2> cameras;
    for (uint8_t i = 0; i < 2; ++i) {
      std::vector<uint8_t> pixels(4);
      std::iota(pixels.begin(), pixels.end(), static_cast<uint8_t>(1 + 4 * i));
      // The height is only what the image claims: there are four pixels whatever it says, so a
      // height of 3 claims 6 pixels where 4 exist. Each undistortion table is filled with the
      // number of its camera, which lets a test see whose table it got.
      cameras[i] = {.width = 2,
                    .height = height,
                    .timestamp = 1000,
                    .pixels = shared(pixels),
                    .undistortion = shared(std::vector<uint8_t>(undistortion_table_bytes, i))};
    }
    // A frame id of 2^40 doesn't fit in 32 bits, so it would come out wrong if it were cut
    // anywhere on its way.
    const ImageMessageParts parts = BuildImageMessage(cameras, "A", 1LL << 40, calibration);
    // The last part is found by its address and goes out with another first argument than the
    // rest. That needs the loop variable to be a reference: a copy would never have the address of
    // an element.
    for (const vek::net::SharedData& part : parts) server.send(&part == &parts.back() ? 4 : 2, part);
    server.send(4, {});
  }
  // The pixels begin at the offset, not at the data pointer itself. Reads exactly four bytes, so
  // it suits only the 2 x 2 images of send_images.
  static std::array<uint8_t, 4> pixels(const ZellImage& image) {
    const uint8_t* first = static_cast<const uint8_t*>(image.data) + image.offset;
    return {first[0], first[1], first[2], first[3]};
  }

  // Declared before the application so that it is destroyed after it: the client goes away while
  // its server still exists.
  ScriptedServer server;
  std::unique_ptr<Application> application;
};

TEST_F(Cameras, HaveFixedAnswersWithoutACalibration) {
  connect();
  add_device();
  std::array<float, 16> matrix;
  ZellCameraMatrix(handle(), eZellCamera_Left, matrix.data());
  // A camera matrix is 3 x 3, so only the first nine of the sixteen floats are looked at.
  EXPECT_TRUE(std::all_of(matrix.begin(), matrix.begin() + 9, [](float value) { return std::isnan(value); }));
  ZellScaleOffsetMatrix(handle(), eZellCamera_Left, matrix.data());
  EXPECT_EQ(Eigen::Map<Matrix4f>(matrix.data()), Matrix4f::Identity());
  // Sixteen ones sum to 16. The sum of 8 below means that eight of them became zero and the other
  // eight were left alone.
  matrix.fill(1);
  ZellDistortionCoeffs(handle(), eZellCamera_Left, matrix.data());
  EXPECT_EQ(std::accumulate(matrix.begin(), matrix.end(), 0.0f), 8);

  // Captures the log from here on. The extrinsic matrix is the identity, yet the missing
  // calibration is also logged as an error.
  CapturedLog log;
  ZellExtrinsicCameraMatrix(handle(), eZellCamera_Left, matrix.data());
  EXPECT_EQ(Eigen::Map<Matrix4f>(matrix.data()), Matrix4f::Identity());
  EXPECT_THAT(log.messages(), testing::Contains("Internal error, exception: Client is missing calibration for device"));

  const ZellVector ray = ZellPixelToRectilinear(handle(), eZellCamera_Left, {1, 2, 0});
  EXPECT_TRUE(std::isnan(ray.x) && std::isnan(ray.y) && ray.z == 1);
  const char* text = nullptr;
  EXPECT_EQ(ZellGetRawCalibration(handle(), &text), eZellResult_NotAvailable);
}

TEST_F(Cameras, AreDescribedByTheModelOfTheDeviceList) {
  const kr::KbRad4 model({ExampleKbRad4Camera(), ExampleKbRad4Camera(-0.064f)});
  connect();
  add_device(&model);
  std::array<float, 9> left, right, other;
  ZellCameraMatrix(handle(), eZellCamera_Left, left.data());
  // Camera numbers outside the pair get an answer too: index 256 gives the matrix of the left
  // camera, and -1 in place of the enumerator gives that of the right one.
  ZellCameraMatrixByIndex(handle(), 256, other.data());
  EXPECT_EQ(left, other);
  EXPECT_EQ(left[0], 280);
  ZellCameraMatrix(handle(), eZellCamera_Right, right.data());
  ZellCameraMatrix(handle(), -1, other.data());
  EXPECT_EQ(right, other);

  std::array<float, 8> distortion;
  // This model has four coefficients. The fill of 9 shows that the fifth place isn't written,
  // unlike without a calibration, where eight zeros are.
  distortion.fill(9);
  ZellDistortionCoeffs(handle(), eZellCamera_Left, distortion.data());
  EXPECT_EQ(distortion[3], -0.0005f);
  EXPECT_EQ(distortion[4], 9);

  // There and back again, once by enumerator and once by index, so the two ways must agree on the
  // camera as well as on the model. The z of 7 plays no part: the pixel comes back with a z of 1.
  const ZellVector ray = ZellPixelToRectilinear(handle(), eZellCamera_Left, {100, 50, 7});
  const ZellVector pixel = ZellRectilinearToPixelByIndex(handle(), 0, ray);
  EXPECT_NEAR(pixel.x, 100, 0.01);
  EXPECT_NEAR(pixel.y, 50, 0.01);
  EXPECT_EQ(pixel.z, 1);
  // With a calibration, a camera that doesn't exist gives a zero vector, not the NaN that a device
  // without a calibration gives.
  const ZellVector none = ZellPixelToRectilinearByIndex(handle(), 5, {100, 50, 0});
  EXPECT_TRUE(none.x == 0 && none.y == 0 && none.z == 0);

  const char* text = nullptr;
  ASSERT_EQ(ZellGetRawCalibration(handle(), &text), eZellResult_Success);
  // Compared as parsed JSON, so that spacing and the order of keys don't matter. The check for a
  // line break then asks that the text is spread over lines.
  EXPECT_EQ(ParseJson(text), model.to_json());
  EXPECT_THAT(text, testing::HasSubstr("\n"));
}

TEST_F(Cameras, LieWhereTheDeviceListSaysOrElseTheModel) {
  const ZellCalibration model = ExampleZell();  // 40 mm between the cameras
  connect();
  // By default the origin lies midway between the cameras, so 40 mm puts them at -20 and 20.
  add_device(&model);
  EXPECT_EQ(camera_x(0), -20);
  EXPECT_EQ(camera_x(1), 20);
  const char* text = nullptr;
  // This kind of model has no raw text to give, which is a different answer from the NotAvailable
  // of a device without a calibration.
  EXPECT_EQ(ZellGetRawCalibration(handle(), &text), eZellResult_InternalError);

  // The origin is given when the application is made, hence the new connection. With the primary
  // camera as origin the same 40 mm put the cameras at 0 and 40.
  connect(eZellCoordinateOrigin_PrimaryCamera);
  add_device(&model);
  EXPECT_EQ(camera_x(0), 0);
  EXPECT_EQ(camera_x(1), 40);

  connect();
  // Positions in the device list win over the model: camera 1 lies at 4 and not at 20. The list
  // has two positions, so for camera 2 the matrix isn't touched.
  add_device(&model, {3, 4});
  EXPECT_EQ(camera_x(1), 4);
  EXPECT_EQ(camera_x(2), -1) << "must stay as it was";
}

TEST_F(Cameras, GiveImagesWithTheVersionOfTheirCalibration) {
  connect();
  add_device();
  want_images();
  // Takes the next image event and returns the version of its left image. The right image must
  // have the version after it, so a calibration uses two numbers.
  const auto version = [&] {
    const auto* event = application->wait_for<ZellImageEvent>(eZellEventType_Image);
    const uint64_t left = event->images[0].calibration_version;
    EXPECT_EQ(uint64_t{event->images[1].calibration_version}, left + 1);
    return left;
  };
  send_images(std::nullopt);
  const auto* event = application->wait_for<ZellImageEvent>(eZellEventType_Image);
  EXPECT_EQ(int64_t{event->frame_id}, 1LL << 40);
  EXPECT_EQ(int64_t{event->timestamp}, 1000);
  EXPECT_EQ(event->images[0].properties.format, 0x00317249u);
  EXPECT_EQ(event->images[0].properties.bytes_per_pixel, 1u);
  EXPECT_EQ(event->images[0].properties.x_scale, 0.125f);
  EXPECT_EQ(event->images[0].properties.y_offset, 0.5f);
  EXPECT_EQ(pixels(event->images[1]), (std::array<uint8_t, 4>{5, 6, 7, 8}));
  EXPECT_EQ(*reinterpret_cast<const uint8_t*>(event->images[1].distortion), 1);
  EXPECT_EQ(uint64_t{event->images[0].calibration_version}, 0u);

  // The first calibration takes versions 1 and 2, and the same one sent again keeps them.
  send_images(ExampleZell().to_binary());
  EXPECT_EQ(version(), 1u);
  send_images(ExampleZell().to_binary());
  EXPECT_EQ(version(), 1u);
  CalibrationBinary damaged = ExampleZell().to_binary();
  // One flipped bit breaks the checksum. The images still arrive, with the version of the last
  // good calibration.
  damaged.blob[20] ^= 1;
  send_images(damaged);
  EXPECT_EQ(version(), 1u);
  // The next good calibration starts at 5, not 3: the numbers 3 and 4 are passed over, with the
  // damaged calibration in between.
  send_images(ExampleFisheye().to_binary());
  EXPECT_EQ(version(), 5u);
}

TEST_F(Cameras, KeepTheirImagesWhenAnotherDeviceHasNone) {
  connect();
  add_device();
  want_images();
  // Answers as the server would for one device and waits for the event, so that the flags are in
  // place before the next step.
  const auto tell = [&](const std::string& serial, uint32_t flags) {
    Message::Message policy = ScriptedServer::response(ScriptedServer::Response::Policy);
    policy.set_device_serial(serial);
    policy.mutable_response()->set_policy_flags(flags);
    server.send(policy);
    application->wait_for(eZellEventType_Policy);
  };
  // Each list is complete, so A has to be in it again or it would count as gone. A is known
  // already, and the event awaited below is that of B.
  Message::Message list = ScriptedServer::event(ScriptedServer::Event::Device);
  for (const char* serial : {"A", "B"})
    list.mutable_event()->mutable_devices()->add_devices()->set_serial_number(serial);
  server.send(list);
  application->wait_for(eZellEventType_Device);
  tell("A", eZellPolicyFlag_Images);
  // B comes last on purpose: if its empty flags replaced those of A, the image of A sent next
  // would never arrive.
  tell("B", 0);
  send_images(std::nullopt);
  application->wait_for(eZellEventType_Image);
}

TEST_F(Cameras, MountedSidewaysGiveTheirImagesTurned) {
  kr::KbRad4::Camera turned = ExampleKbRad4Camera(-0.064f);
  turned.r11 = turned.r22 = -1;
  const kr::KbRad4 model({ExampleKbRad4Camera(), turned});
  // Without this rotation the images would come out as they were sent and the checks below would
  // test nothing.
  ASSERT_EQ(model.get_camera_rotation(0), 2);
  connect();
  add_device(&model);
  want_images();
  send_images(std::nullopt);
  const auto* event = application->wait_for<ZellImageEvent>(eZellEventType_Image);
  // The left image, 1 2 over 3 4, has each row reversed. The right one, 5 6 over 7 8, has its rows
  // swapped, which is the same reversal followed by the half turn of its own mounting.
  EXPECT_EQ(pixels(event->images[0]), (std::array<uint8_t, 4>{2, 1, 4, 3}));
  EXPECT_EQ(pixels(event->images[1]), (std::array<uint8_t, 4>{7, 8, 5, 6}));
}

TEST_F(Cameras, NeverGiveImagesThatAreLargerThanTheirPixels) {
  connect();
  add_device();
  want_images();
  send_images(std::nullopt, 3);
  eZellResult result;
  // Polls by hand because the result itself is wanted. Timeouts only mean that the message hasn't
  // come yet.
  do {
    result = ZellPollConnection(handle(), 1000, &application->message);
  } while (result == eZellResult_Timeout);
  EXPECT_EQ(result, eZellResult_ProtocolError);
  // One bad message doesn't end the stream: a proper image after it still gets through.
  send_images(std::nullopt);
  application->wait_for(eZellEventType_Image);
}

TEST_F(Cameras, TakeANewCalibrationByItself) {
  const ZellCalibration model = ExampleZell();
  connect();
  add_device(&model);
  // The test waits for no event of the calibration itself. The log message sent behind it serves
  // as a marker: once its event is here, the calibration has been handled.
  const auto tell = [&](const Calibration& calibration) {
    Message::Message message = ScriptedServer::event(ScriptedServer::Event::Calibration);
    message.set_device_serial("A");
    Calibration_ToPB(*message.mutable_event()->mutable_calibration(), calibration);
    server.send(message);
    server.send(ScriptedServer::event(ScriptedServer::Event::LogMessage));
    application->wait_for(eZellEventType_LogEvent);
  };
  tell(ExampleFisheye());
  EXPECT_EQ(camera_x(0), -32);
}

// The tables of an image message, from the table's fields.
class CalibrationTables {
 public:
  // Makes one finished buffer for each payload, all with the same code and a size of 640 x 240. At
  // most two payloads are allowed, since read has room for two tables.
  CalibrationTables(uint16_t code, const std::vector<std::vector<uint8_t>>& payloads) {
    for (const std::vector<uint8_t>& payload : payloads) {
      flatbuffers::FlatBufferBuilder builder;
      // An offset of 0 leaves the field out of the table altogether, which isn't the same as a
      // vector of length zero. The vector must be made before the table, as FlatBuffers can't nest
      // the two.
      const auto bytes = payload.empty() ? 0 : builder.CreateVector(payload);
      builder.Finish(FlatBuffers::CreateCalibrationGen2(builder, 0, 0, code, 640, 240, bytes));
      buffers_.push_back(builder.Release());
    }
  }
  // Tables without a payload stay null. The tables point into buffers_, which therefore has to
  // outlive the call.
  std::shared_ptr<const Calibration> read() const {
    std::array<const FlatBuffers::CalibrationGen2*, 2> tables{};
    for (size_t i = 0; i < buffers_.size(); ++i)
      tables[i] = flatbuffers::GetRoot<FlatBuffers::CalibrationGen2>(buffers_[i].data());
    return calib_from_fb(tables);
  }

 private:
  std::vector<flatbuffers::DetachedBuffer> buffers_;
};

// Copies the memory of the floats as it is, in the byte order of the machine: 12 floats give 48
// bytes.
std::vector<uint8_t> bytes_of(const std::vector<float>& floats) {
  const auto* first = reinterpret_cast<const uint8_t*>(floats.data());
  return {first, first + floats.size() * sizeof(float)};
}

// The code picks the model: 1, 3 and 4 take one table, while 2, the fisheye, takes one for each
// camera.
TEST(CalibrationTable, GivesEveryModelBack) {
  const ZellCalibration stereo = ExampleZell();
  const kr::KbRad4 radial({ExampleKbRad4Camera(), ExampleKbRad4Camera(-0.064f)});
  const FisheyeCalibration fisheye = ExampleFisheye();
  const FlatCalibration flat({2, 64}, "format");
  EXPECT_EQ(CalibrationTables(1, {stereo.to_binary().blob}).read()->as_vector(), stereo.as_vector());
  EXPECT_EQ(CalibrationTables(3, {flat.to_binary().blob}).read()->type_name(), "format");
  EXPECT_EQ(CalibrationTables(4, {radial.to_binary().blob}).read()->as_vector(), radial.as_vector());
  std::vector<uint8_t> left = bytes_of(fisheye.to_binary().left);
  left.resize(50);  // two bytes more than its floats
  EXPECT_EQ(CalibrationTables(2, {left, bytes_of(fisheye.to_binary().right)}).read()->get_camera_matrix(1),
            fisheye.get_camera_matrix(1));
}

TEST(CalibrationTable, WarnsOfWhatItCannotRead) {
  // Named after their floats: 48 bytes hold twelve and 44 hold eleven, one too few for a fisheye
  // camera.
  const std::vector<uint8_t> text(180, 'x'), twelve(48), eleven(44);
  std::vector<uint8_t> damaged = ExampleZell().to_binary().blob;
  damaged[20] ^= 1;
  // An empty warning means that nothing is logged, as when there is no table, the code is unknown,
  // a fisheye has only one table, or the payload of code 4 is missing or no model. In each case
  // the result is null.
  const struct {
    uint16_t code;
    std::vector<std::vector<uint8_t>> payloads;
    const char* warning;
  } cases[] = {
      {1, {}, ""},
      {6, {text}, ""},
      {2, {twelve}, ""},
      {4, {text}, ""},
      {4, {{}}, ""},
      {1, {{}}, "Failed to load calibration data"},
      {1, {text}, "Failed to load calibration data"},
      {1, {{'C', 'A'}}, "Failed to load calibration data"},
      {1, {damaged}, "Fatal error: Corrupt calibration data (Incorrect checksum)"},
      {2,
       {eleven, twelve},
       "Incorrect calibration format, attempted deserialisation of fisheyecalibration from coefficients: 11 12"},
      {3, {{}}, "Bad size in FlatCalibration deserialisation"},
      {3, {std::vector<uint8_t>(12, 0xFF)}, "Bad size in FlatCalibration deserialisation"},
  };
  for (const auto& [code, payloads, warning] : cases) {
    // A log for each case, so that a warning can't be taken for that of the case after it.
    CapturedLog log;
    EXPECT_EQ(CalibrationTables(code, payloads).read(), nullptr);
    const std::vector<std::string> expected{"Error deserialising calibration: " + std::string(warning)};
    EXPECT_EQ(log.messages(), *warning ? expected : std::vector<std::string>());
  }
}

}  // namespace
}  // namespace zell
