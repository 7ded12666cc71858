// A recording behaves like a camera towards everybody who uses one.
#include "cameras/capture/fake/CaptureDevice.h"

#include <cmath>
#include <future>

#include "cameras/capture/fake/DeviceManager.h"
#include "tests/cameras/ScriptedVideo.h"
#include "tests/cameras/UserDirectory.h"

namespace zell::fake {
namespace {

using std::chrono::milliseconds;
using std::chrono::steady_clock;

// Wraps a ScriptedVideo in the fake capture device, so frame contents, times and the end of the
// recording are known in advance. The device number 3 shows up at the end of the serial number.
class FakeDevice : public UserDirectoryTest {
 protected:
  static std::unique_ptr<CaptureDevice> make(std::vector<uint64_t> steps, FakeDeviceDescription description = {}) {
    return std::make_unique<CaptureDevice>(3, description, std::make_unique<ScriptedVideo>(std::move(steps)));
  }
  // Without fast playback a read waits until its frame is due, which the timing tests depend on.
  static FakeDeviceDescription paced() {
    FakeDeviceDescription description;
    description.fast_playback = false;
    return description;
  }
};

TEST_F(FakeDevice, AnswersLikeAnUnpluggedCameraWhileItIsClosed) {
  const auto device = make({1, 1});
  EXPECT_FALSE(device->read());
  EXPECT_FALSE(device->ReadImu());
  EXPECT_TRUE(std::isnan(device->get_fps()));
  EXPECT_FALSE(device->set_fps(30));
  EXPECT_FALSE(device->set_exposure(5, false));
  EXPECT_EQ(device->get_camera_resolution(), Size());
  EXPECT_EQ(device->get_camera_count(), 0);
  EXPECT_EQ(device->get_serial_number(), "FAKE-DEVICE-SERIAL-NUMBER-3");

  device->open();
  // The video's 4 by 6 frame holds two stacked images, so one camera has 4 by 3 pixels.
  EXPECT_EQ(device->get_camera_resolution(), (Size{4, 3}));
  const auto frame = device->read();  // closed reads did not use it up
  ASSERT_TRUE(frame);
  EXPECT_EQ(frame->image().at<uint8_t>(0, 0), 50);
  EXPECT_FALSE(frame->is_dark());
  EXPECT_EQ(frame->exposure().size(), 2u);
  EXPECT_GT(device->get_last_frame_time(), 0u);
  EXPECT_TRUE(device->read()->is_dark());
  // The end of the recording gives an empty frame but does not close the device.
  EXPECT_FALSE(device->read());
  EXPECT_TRUE(device->is_open());
}

TEST_F(FakeDevice, KeepsAtLeastTheRecordedIntervals) {
  for (const char* settings : {"{}", R"({"precise_frame_timing":true})"}) {
    write("hand_tracker_config.json", settings);
    // The first step is a whole hour, which must not be waited for. The two steps that are
    // measured add up to 60 ms.
    const auto device = make({3'600'000'000, 30'000, 30'000}, paced());
    device->open();
    ASSERT_TRUE(device->read());  // at once: nothing was delivered before it
    const auto start = steady_clock::now();
    ASSERT_TRUE(device->read());
    ASSERT_TRUE(device->read());
    // The clock starts just after the first read returns, when a little of the first interval may
    // have passed, hence 59 and not 60 ms. There is no upper limit, since a busy machine may be
    // late.
    EXPECT_GE(steady_clock::now() - start, milliseconds(59)) << settings;
  }
}

TEST_F(FakeDevice, NeverKeepsItsReaderInAGap) {
  constexpr uint64_t hour = 3'600'000'000;
  // The first line is skipped as a heading. The second sample has the largest int64_t as its
  // device time, so adding anything to it would overflow.
  write("imu.csv", "\n1,0,0,0,0,0,0,0,0\n2,9223372036854775807,0,0,0,0,0,0,0\n");
  auto description = paced();
  description.load_imu = true;
  description.imu = "imu.csv";
  const auto device = make({0, hour, hour}, description);
  device->open();
  EXPECT_TRUE(device->read() && device->ReadImu());
  // One thread asks for the far-off sample while this one asks for a frame an hour away. Both must
  // get their data without sitting out the gap.
  auto sample = std::async(std::launch::async, [&] { return device->ReadImu(); });
  EXPECT_TRUE(device->read());
  EXPECT_TRUE(sample.get());

  // The third frame is again an hour away, but now the device is closed during the read. Closing
  // is repeated every millisecond until the reader returns, and a reader that ignored it would
  // hang the test here.
  auto frame = std::async(std::launch::async, [&] { return device->read(); });
  while (frame.wait_for(milliseconds(1)) != std::future_status::ready) device->close();
  EXPECT_FALSE(frame.get());
}

TEST_F(FakeDevice, AgreesOnRateAndSubtraction) {
  write("hand_tracker_config.json", R"({"frame_subtraction":1})");
  auto video = std::make_unique<ScriptedVideo>(std::vector<uint64_t>{});
  // The reference stays valid after the move below, because only the pointer changes hands and the
  // video stays where it is on the heap.
  auto& pattern = video->pattern;
  CaptureDevice device(1, {}, std::move(video));
  device.open();
  auto attributes = device.getSelectionAttributes();
  EXPECT_EQ(attributes.frameSubtraction.selected, true);
  EXPECT_EQ(attributes.cameraCount.selected, 2);
  attributes.frameRate.selected = 45;
  EXPECT_TRUE(device.applySelectionAttributes(attributes));
  EXPECT_EQ(device.get_fps(), 45);

  // Once every frame is lit there are no dark frames to subtract. The setting is then reported as
  // off despite the configuration file, and asking for it is refused.
  pattern = IlluminationPattern::AllLit;
  EXPECT_EQ(device.getSelectionAttributes().frameSubtraction.selected, false);
  EXPECT_FALSE(device.applySelectionAttributes(attributes));
  attributes.frameSubtraction.selected = false;
  EXPECT_TRUE(device.applySelectionAttributes(attributes));
  // The video refuses a rate that is not positive, and the device has to pass this refusal on.
  attributes.frameRate.selected = 0;
  EXPECT_FALSE(device.applySelectionAttributes(attributes));
}

TEST_F(FakeDevice, LetsItsTransformBeSetOnlyWhenDescribedSo) {
  const Matrix4f transform = Matrix4f::Constant(2);
  const auto fixed = make({});
  EXPECT_FALSE(fixed->set_device_transform(transform));
  EXPECT_FALSE(fixed->unset_device_transform());
  EXPECT_EQ(fixed->get_device_transform(), Matrix4f::Identity());

  FakeDeviceDescription description;
  description.device_transform_configurable = true;
  description.serial_override = "mine";
  const auto device = make({}, description);
  int changes = 0;
  device->set_on_device_change_callback([&] { ++changes; });
  EXPECT_TRUE(device->set_device_transform(transform));
  EXPECT_TRUE(device->has_custom_device_transform());
  // A second device with the same serial number finds the transform, so it was stored outside the
  // first one.
  EXPECT_EQ(make({}, description)->get_device_transform(), transform);
  EXPECT_TRUE(device->unset_device_transform());
  EXPECT_FALSE(device->has_device_transform());
  // One call for setting and one for unsetting.
  EXPECT_EQ(changes, 2);
}

TEST_F(FakeDevice, IsNotMadeFromABrokenRecording) {
  DeviceManager manager(nullptr);
  int changes = 0;
  manager.on_device_change = [&] { ++changes; };
  // The fixture has emptied the user directory. A failed creation must throw and must not announce
  // a change of devices.
  EXPECT_THROW(manager.create_capture_device(MakeDefaultFakeDevice()), DeviceException);
  EXPECT_EQ(changes, 0);
}

}  // namespace
}  // namespace zell::fake
