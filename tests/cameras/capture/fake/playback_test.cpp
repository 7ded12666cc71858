// What a camera showed can be recorded and played as a camera again.
#include <gmock/gmock.h>

#include "cameras/capture/fake/CaptureDevice.h"
#include "cameras/capture/fake/DeviceManager.h"
#include "cameras/recording/FrameRecorder.h"
#include "tests/cameras/ScriptedVideo.h"
#include "tests/cameras/UserDirectory.h"

namespace zell::fake {
namespace {

constexpr int kFrames = 4;
constexpr uint64_t kInterval = 20'000;  // microseconds

// What one pass over a device yielded, kept so that the original and the replay can be compared.
struct Take {
  std::vector<int> greys;  // of each frame's first pixel
  std::vector<bool> dark;
  std::chrono::steady_clock::duration length{};  // from the first frame to the last
};

// Plays the device to its end, and hands every frame to the recorder if there is one.
Take play(zell::CaptureDevice& device, kr::IFrameRecorder* recorder = nullptr) {
  Take take;
  std::chrono::steady_clock::time_point first;
  // Ends at the first empty frame, so a looping device would keep this running for ever.
  while (const auto frame = device.read()) {
    const cv::Mat image = frame->image();
    take.greys.push_back(image.at<uint8_t>(0, 0));
    take.dark.push_back(frame->is_dark());
    if (take.greys.size() == 1) first = std::chrono::steady_clock::now();
    // Updated with each frame, so it ends up as the time between the first and the last delivery,
    // without the wait for the first frame or the end.
    take.length = std::chrono::steady_clock::now() - first;
    if (!recorder) continue;
    kr::RecordingFrame record;
    // Copies the whole buffer behind the matrix. That is right for an image that owns its
    // continuous data; a view into a larger matrix would bring its surroundings along.
    record.pixels.assign(image.datastart, image.dataend);
    record.illuminated = !frame->is_dark();
    // The grey value was added above, so frames are numbered from 1.
    record.frame_number = take.greys.size();
    record.timestamp = device.get_last_frame_time();
    recorder->push_frame(std::move(record));
  }
  return take;
}

class Playback : public UserDirectoryTest, public testing::WithParamInterface<const char*> {};

TEST_P(Playback, RepeatsTheCameraFrameForFrameAtItsPace) {
  FakeDeviceDescription description;
  // Pacing gives the recording real intervals, and without looping the play function comes to an
  // end.
  description.fast_playback = description.looping = false;
  CaptureDevice camera(1, description, std::make_unique<ScriptedVideo>(std::vector<uint64_t>(kFrames, kInterval)));
  camera.open();
  const Size size = camera.get_camera_resolution();

  const std::string format = GetParam();
  description.video = "take." + format;
  description.calibration = "take.json";
  const kr::RecordingHeader header{2, size.height, size.width, camera.get_calibration()->to_json().ToString(), true};
  const auto recorder = kr::MakeFrameRecorder(format == "bin" ? 0 : 1, directory() / description.video, header,
                                              directory() / description.calibration);
  const Take original = play(camera, recorder.get());
  // Has to come before the replay, which reads the files that the recorder completes here.
  EXPECT_EQ(recorder->finish(), kFrames);

  description.characteristics = CaptureDeviceCharacteristics::GetDefault(0);
  // The width covers both images side by side: 2 * 4 = 8 pixels, with the height of a single
  // image, 3.
  description.characteristics.frameWidth = 2 * size.width;
  description.characteristics.frameHeight = size.height;
  // One second divided by the interval: 1,000,000 / 20,000 = 50 frames per second.
  description.characteristics.fps = 1e6 / kInterval;
  DeviceManager manager(nullptr);
  manager.initialise();
  const auto replay = manager.get_device(manager.create_capture_device(description));
  replay->open();
  EXPECT_EQ(replay->get_camera_resolution(), size);
  EXPECT_EQ(replay->get_calibration()->as_vector(), camera.get_calibration()->as_vector());
  const Take repeated = play(*replay);

  EXPECT_THAT(original.greys, testing::ElementsAre(50, 100, 150, 200));
  // Grey values may differ by up to 2, which still tells apart frames that are 50 steps from one
  // another.
  EXPECT_THAT(repeated.greys, testing::Pointwise(testing::DoubleNear(2), original.greys));
  // The dark flags are compared for bin2 alone; the other format is not held to keeping them.
  if (format == "bin2") {
    EXPECT_EQ(repeated.dark, original.dark);
  }
  // Four frames have three intervals between them: 3 * 20 ms, less 2 ms of tolerance, makes at
  // least 58 ms.
  EXPECT_GE(repeated.length, std::chrono::microseconds((kFrames - 1) * kInterval - 2000));
}

INSTANTIATE_TEST_SUITE_P(Formats, Playback, testing::Values("bin", "bin2"),
                         [](const auto& test) { return test.param; });

}  // namespace
}  // namespace zell::fake
