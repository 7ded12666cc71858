/*
 * Records frames into real files and checks them from outside, by playing them through a fake
 * camera or by comparing sizes on disk. A recorder is built from a device and settings, takes
 * frames one by one through `record_frame`, whose result says whether it wants more, and lists its
 * recordings with path and frame count on `stop`. The tests compare that list with what lies in
 * the user directory. They also cover the ways a recording ends: the requested length, a frame of
 * another size, a refused start and a write error.
 */
#include "tracking/runner/Recorder.h"

#include <sys/resource.h>

#include <chrono>
#include <csignal>
#include <filesystem>
#include <set>

#include "ScriptedDevice.h"
#include "cameras/capture/fake/CaptureDevice.h"
#include "tests/CapturedLog.h"
#include "tests/cameras/UserDirectory.h"

using testing::Contains;
using testing::ElementsAre;
using testing::MatchesRegex;
using zell::Recorder;
using zell::RecordingInfo;
using zell::RecordingSettings;

namespace {

class RecorderTest : public UserDirectoryTest {
 protected:
  // Frames of a recording as a camera plays them.
  static size_t play(const std::filesystem::path& recording, const std::filesystem::path& calibration = {}) {
    zell::FakeDeviceDescription description;
    // Passes the file name alone, so this works for recordings that lie directly in the directory
    // where the fake camera looks up names.
    description.video = recording.filename();
    description.calibration = calibration.filename();
    description.characteristics.frameWidth = ScriptedDevice::kWidth;
    // A frame holds two images, one above the other, hence twice the height.
    description.characteristics.frameHeight = 2 * ScriptedDevice::kHeight;
    description.characteristics.imageCount = 2;
    // A looping camera would start over at the end, and the count below would never finish.
    description.looping = false;
    zell::fake::CaptureDevice camera(1, description);
    camera.open();
    size_t frames = 0;
    while (camera.read()) ++frames;
    return frames;
  }

  static std::set<std::string> files() {
    // Sorted by name, and without the contents of subdirectories, which count as one entry each.
    // Tests rely on both.
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(directory())) names.insert(entry.path().filename());
    return names;
  }

  std::shared_ptr<ScriptedDevice> device_ = std::make_shared<ScriptedDevice>();
};

}  // namespace

TEST_F(RecorderTest, WhatItReportsIsWhatPlaysBack) {
  for (const std::string format : {"bin", "bin2"}) {
    Recorder recorder(device_, {.format = format, .recording_filename = "take." + format, .num_frames = 20});
    // 19 frames are accepted with more to come. The 20th is still written, but returns false
    // because it completes the recording, so false does not mean that a frame was lost.
    for (int i = 1; i < 20; ++i) EXPECT_TRUE(recorder.record_frame(*ScriptedDevice::MakeFrame()));
    EXPECT_FALSE(recorder.record_frame(*ScriptedDevice::MakeFrame()));
    EXPECT_FALSE(recorder.record_frame(*ScriptedDevice::MakeFrame())) << "after the end";
    const auto recordings = recorder.stop();
    ASSERT_EQ(recordings.size(), 1u);
    EXPECT_EQ(recordings[0].frames, 20);
    EXPECT_EQ(recordings[0].path, directory() / ("take." + format));
  }
  const std::set<std::string> names = files();
  ASSERT_EQ(names.size(), 3u);
  // The name starts with digits, which sort before the "t" of the two takes. Three files in total
  // mean that just one of the formats writes a calibration beside the recording.
  const std::string calibration = *names.begin();
  EXPECT_THAT(calibration, MatchesRegex("[0-9]{14}_calibration.json"));
  EXPECT_EQ(play("take.bin", calibration), 20);
  EXPECT_EQ(play("take.bin2"), 20);
}

TEST_F(RecorderTest, RepeatsNeverOverwriteEachOther) {
  std::filesystem::create_directory(directory() / "takes");
  const RecordingSettings settings{
      .format = "bin", .recording_filename = directory() / "takes/a.b.bin", .num_frames = 2, .repeat_recording = true};
  // Two recorders with the same settings run side by side, so their files compete for the same
  // names within the same second.
  Recorder recorder(device_, settings), other(device_, settings);
  for (int i = 0; i < 7; ++i) {
    // With repetition on, a frame that completes a recording returns true too, because the next
    // recording follows.
    EXPECT_TRUE(recorder.record_frame(*ScriptedDevice::MakeFrame()));
    EXPECT_TRUE(other.record_frame(*ScriptedDevice::MakeFrame()));
  }
  std::set<std::filesystem::path> paths;
  for (Recorder* each : {&recorder, &other}) {
    const auto recordings = each->stop();
    // Seven frames in takes of two make four recordings of 2, 2, 2 and 1 frames.
    ASSERT_EQ(recordings.size(), 4u);
    for (size_t i = 0; i < 4; ++i) {
      EXPECT_EQ(recordings[i].frames, i < 3 ? 2 : 1);
      // Two images of one byte per pixel for each frame, plus 16 bytes that do not depend on the
      // number of frames.
      EXPECT_EQ(std::filesystem::file_size(recordings[i].path),
                16 + recordings[i].frames * 2 * ScriptedDevice::kWidth * ScriptedDevice::kHeight);
      // The name is the time in 14 digits, the stem "a.b" with its inner dot intact, and a number
      // where one is needed to keep names apart.
      EXPECT_THAT(recordings[i].path.string(), MatchesRegex(".*/takes/[0-9]{14}_a.b(_[0-9]+)?.bin"));
      paths.insert(recordings[i].path);
    }
  }
  EXPECT_EQ(paths.size(), 8u);
  // The eight takes lie in the subdirectory and are not listed. What remains are eight
  // calibrations and the directory "takes" itself.
  EXPECT_EQ(files().size(), 8u + 1) << "one calibration each";
}

TEST_F(RecorderTest, TheFirstFrameDecidesTheSize) {
  Recorder recorder(device_, {.format = "bin", .recording_filename = "a.bin"});
  EXPECT_TRUE(recorder.record_frame(*ScriptedDevice::MakeFrame(false, 4)));
  EXPECT_TRUE(recorder.record_frame(*ScriptedDevice::MakeFrame(false, 4)));
  // Two images instead of four change the frame's size. The frame is left out and the recording
  // keeps the two before it.
  EXPECT_FALSE(recorder.record_frame(*ScriptedDevice::MakeFrame(false, 2)));
  const auto recordings = recorder.stop();
  ASSERT_EQ(recordings.size(), 1u);
  EXPECT_EQ(recordings[0].frames, 2);
  // Two frames of four images each make the 8.
  EXPECT_EQ(std::filesystem::file_size(recordings[0].path), 16 + 8 * ScriptedDevice::kWidth * ScriptedDevice::kHeight);
}

TEST_F(RecorderTest, SaysWhenItCannotRecord) {
  const auto error = [this](const RecordingSettings& settings) {
    // The constructor itself throws, so a caller learns of the problem before handing over a
    // frame.
    return ThrownText<std::runtime_error>([&] { Recorder(device_, settings); });
  };
  EXPECT_EQ(error({.format = "bin", .recording_filename = "/nowhere/a.bin"}), "Cannot write frame to: /nowhere/a.bin");
  device_->has_calibration = false;
  EXPECT_EQ(error({.format = "bin2"}), "Calibration not received");
  // Neither refused recording leaves a file behind.
  EXPECT_TRUE(files().empty());
}

// A limit on the size of files stands in for a full disk.
TEST_F(RecorderTest, AFullDiskEndsTheRecording) {
  constexpr rlim_t kRoom = 20'000;
  // By default this signal ends the process when a file outgrows the limit. Ignored, it lets the
  // write fail with an error that the recorder can handle.
  std::signal(SIGXFSZ, SIG_IGN);
  rlimit limit;
  ::getrlimit(RLIMIT_FSIZE, &limit);
  // Lowers only the soft limit. The hard one stays, since an ordinary process could not raise it
  // again afterwards.
  const rlimit full{kRoom, limit.rlim_max};
  CapturedLog log;
  testing::internal::CaptureStderr();
  Recorder recorder(device_, {.format = "bin", .recording_filename = "a.bin"});
  ::setrlimit(RLIMIT_FSIZE, &full);
  // Ends the loop if the recorder never reports the error, so the test fails instead of running
  // forever.
  const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(20);
  while (recorder.record_frame(*ScriptedDevice::MakeFrame()) && std::chrono::steady_clock::now() < deadline) {
  }
  const auto recordings = recorder.stop();
  ::setrlimit(RLIMIT_FSIZE, &limit);
  testing::internal::GetCapturedStderr();
  // Checked after the old limit is back, because the limit holds for all files of the process,
  // including those that the test framework writes.
  EXPECT_THAT(log.messages(), Contains("Recording ended by an error: " + (directory() / "a.bin").string()));
  // Integer division counts the whole frames that fit behind the first 16 bytes. A frame written
  // in part is not reported.
  EXPECT_EQ(recordings.front().frames, (kRoom - 16) / (2 * ScriptedDevice::kWidth * ScriptedDevice::kHeight));
}
