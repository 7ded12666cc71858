// Recordings as the recorder writes them and the reader gives them back.
#include <gmock/gmock.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <csignal>
#include <cstdio>
#include <future>
#include <iostream>
#include <sstream>

#include "cameras/recording/Bin2Recording.h"
#include "cameras/recording/FrameRecorder.h"
#include "cameras/recording/MetadataEncoding.h"
#include "tests/cameras/recording/TestRecording.h"

namespace kr {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class FrameRecorderTest : public RecordingTest {
 protected:
  // Runs a whole recording with frames numbered from 1 and gives the count that finish() reports.
  // Format 0 writes raw images, format 1 a bin2 file.
  uint64_t record(int format, const std::string& name, const RecordingHeader& header, int frames) {
    const auto recorder = MakeFrameRecorder(format, path(name), header, path("calibration.json"));
    for (int number = 1; number <= frames; ++number) recorder->push_frame(make_frame(header, number));
    return recorder->finish();
  }
};

TEST_F(FrameRecorderTest, WritesRawImagesBehindAnIdxHeader) {
  const RecordingHeader header = stereo_header(640, 240);
  EXPECT_EQ(record(0, "a.bin", header, 3), 3);

  // The numbers are big-endian: behind the first four bytes come 6 images (3 frames of 2 cameras),
  // 240 rows and 0x0280 = 640 columns.
  std::vector<uint8_t> expected{0, 0, 8, 3, 0, 0, 0, 6, 0, 0, 0, 0xF0, 0, 0, 2, 0x80};
  for (int number = 1; number <= 3; ++number) {
    const RecordingFrame frame = make_frame(header, number);
    expected.insert(expected.end(), frame.pixels.begin(), frame.pixels.end());
  }
  EXPECT_TRUE(read_file(path("a.bin")) == expected);
  const std::vector<uint8_t> calibration = read_file(path("calibration.json"));
  EXPECT_EQ(std::string(calibration.begin(), calibration.end()), header.calibration);
}

TEST_F(FrameRecorderTest, Bin2GivesBackFramesAndMetadata) {
  const RecordingHeader header = stereo_header(64, 40);
  RecordingFrame posed = make_frame(header, 1);
  posed.head_pose.emplace();
  posed.head_pose->fill(0.5f);
  // Two matrices of 16 numbers in one flat list; the last of the 32 must come back as element 15
  // of matrix 1.
  posed.extrinsics.emplace(32, 2.f);
  posed.extrinsics->back() = 7.f;
  posed.timestamp = UINT64_MAX;
  {
    // finish() is not called here: leaving the block destroys the recorder, and that alone has to
    // complete the file before it is read below.
    const auto recorder = MakeFrameRecorder(1, path("a.bin2"), header, "");
    recorder->push_frame(RecordingFrame(posed));
    recorder->push_frame(make_frame(header, 2));
  }

  const Bin2Recording recording(path("a.bin2"));
  EXPECT_EQ(recording.num_frames, 2);
  EXPECT_EQ(recording.num_cameras, 2);
  EXPECT_EQ(recording.frame_width, 64);
  EXPECT_EQ(recording.frame_height, 40);
  EXPECT_TRUE(recording.visible_light_filtering);
  EXPECT_EQ(recording.calibration, header.calibration);

  ASSERT_EQ(recording.frames.size(), 2);
  const Bin2Recording::FrameMetadata& first = recording.frames[0];
  EXPECT_EQ(first.timestamp, UINT64_MAX);
  EXPECT_EQ(first.exposure, 70);
  EXPECT_EQ(first.pulse_width, 80);
  EXPECT_EQ(first.gain, 3);
  EXPECT_TRUE(first.illuminated);
  EXPECT_EQ(first.head_pose, posed.head_pose);
  ASSERT_TRUE(first.extrinsics);
  ASSERT_EQ(first.extrinsics->size(), 2);
  EXPECT_EQ(first.extrinsics->at(1)[15], 7.f);
  EXPECT_EQ(recording.frames[1].frame_number, 2);
  EXPECT_FALSE(recording.frames[1].illuminated);
  EXPECT_FALSE(recording.frames[1].head_pose);
  EXPECT_FALSE(recording.frames[1].extrinsics);

  for (int number = 1; number <= 2; ++number) {
    const cv::Mat image = recording.decode_image(number - 1);
    // The two camera images of 40 rows lie one above the other in a single image of 80.
    ASSERT_EQ(image.size(), cv::Size(64, 80));
    const RecordingFrame frame = make_frame(header, number);
    int largest_error = 0;
    for (size_t i = 0; i < frame.pixels.size(); ++i)
      largest_error = std::max(largest_error, std::abs(image.data[i] - frame.pixels[i]));
    EXPECT_LT(largest_error, 100);
  }
}

TEST(MetadataEncoding, KeepsIntegerWidthsWhateverTheValue) {
  RecordingFrame frame;
  frame.illuminated = 1;
  frame.timestamp = 5;
  const std::vector<uint8_t> bytes = EncodeFrameMetadata(frame);
  const std::string text(bytes.begin(), bytes.end());
  using namespace std::string_literals;
  // 0xA6 is a map of six pairs; the head pose and extrinsics that were not set are left out. 0x1B
  // announces eight bytes and 0x1A four, though 5 and 0 would fit into one. The text is cut into
  // pieces because the first letters of exposure and frame_number would otherwise be read as hex
  // digits.
  EXPECT_EQ(text,
            "\xA6\x6Billuminated\x01\x68"s
            "exposure\x1B\0\0\0\0\0\0\0\0\x6C"s
            "frame_number\x1B\0\0\0\0\0\0\0\0\x69"s
            "timestamp\x1B\0\0\0\0\0\0\0\5\x6B"s
            "pulse_width\x1B\0\0\0\0\0\0\0\0\x64"s
            "gain\x1A\0\0\0\0"s);
}

TEST_F(FrameRecorderTest, EmptyRecordingsAreWhole) {
  EXPECT_EQ(record(0, "a.bin", stereo_header(640, 240), 0), 0);
  // The count of images, bytes 4 to 7, is zero, while rows and columns are filled in as usual.
  EXPECT_THAT(read_file(path("a.bin")), ElementsAre(0, 0, 8, 3, 0, 0, 0, 0, 0, 0, 0, 0xF0, 0, 0, 2, 0x80));
  EXPECT_EQ(record(1, "a.bin2", stereo_header(640, 240), 0), 0);
  EXPECT_EQ(Bin2Recording(path("a.bin2")).frames.size(), 0);
}

TEST_F(FrameRecorderTest, PlayersReadTheVideoTrack) {
  if (std::system("command -v ffprobe >/dev/null") != 0) GTEST_SKIP() << "ffprobe is not installed";
  record(1, "a.bin2", stereo_header(64, 40), 5);
  // Standard error is joined to the output, so an error message of ffprobe breaks the comparison
  // too.
  const std::string command =
      "ffprobe -v error -count_frames -select_streams v -of csv=p=0 "
      "-show_entries stream=codec_name,width,height,r_frame_rate,nb_read_frames " +
      path("a.bin2") + " 2>&1";
  FILE* output = ::popen(command.c_str(), "r");
  ASSERT_TRUE(output);
  std::string text(4096, '\0');
  text.resize(std::fread(text.data(), 1, text.size(), output));
  EXPECT_EQ(::pclose(output), 0);
  // Two cameras of 40 rows make 80, and the 5 comes from reading the frames themselves, not from a
  // count stored in the file.
  EXPECT_EQ(text, "mjpeg,64,80,90/1,5\n");
}

TEST_F(FrameRecorderTest, RefusesWhatItCannotWrite) {
  const RecordingHeader header = stereo_header(8, 8);
  RecordingHeader uncalibrated = header;
  uncalibrated.calibration.clear();
  const auto error = [&](int format, const std::string& file, const RecordingHeader& with, const std::string& beside) {
    try {
      MakeFrameRecorder(format, file, with, beside);
    } catch (const std::runtime_error& error) {
      return std::string(error.what());
    }
    return std::string();
  };
  EXPECT_EQ(error(0, path("a.bin"), uncalibrated, path("c")), "Calibration not received");
  EXPECT_EQ(error(0, path("none/a.bin"), header, path("c")), "Cannot write frame to: " + path("none/a.bin"));
  EXPECT_EQ(error(0, path("a.bin"), header, path("none/c")), "Cannot write calibration to: \"" + path("none/c") + "\"");
  EXPECT_EQ(error(1, path("none/a.bin2"), header, ""), "Cannot open recording file: " + path("none/a.bin2"));
  // Opening a pipe that has nobody at its other end can block for ever, so both writers and the
  // reader must refuse it instead of waiting.
  ASSERT_EQ(mkfifo(path("pipe").c_str(), 0600), 0);
  EXPECT_EQ(error(0, path("pipe"), header, path("c")), "Cannot write frame to: " + path("pipe"));
  EXPECT_EQ(error(1, path("pipe"), header, ""), "Cannot open recording file: " + path("pipe"));
  EXPECT_THROW(Bin2Recording(path("pipe")), std::runtime_error);

  testing::internal::CaptureStderr();
  // An unknown format gives a null pointer and a message instead of an exception, and no file is
  // left behind.
  EXPECT_FALSE(MakeFrameRecorder(2, path("b"), header, path("c")));
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "Error: Could not create recording format object\n");
  EXPECT_FALSE(std::filesystem::exists(path("b")));
}

TEST_F(FrameRecorderTest, LeavesOutFramesOfAnotherSize) {
  const RecordingHeader header = stereo_header(64, 40);
  for (const int format : {0, 1}) {
    // Both formats write to the same path, so the file left for the check after the loop is the
    // bin2 one.
    const auto recorder = MakeFrameRecorder(format, path("a"), header, path("c"));
    RecordingFrame small = make_frame(header, 1);
    // One byte too few: the frame is dropped and not counted, and the next one is still written.
    small.pixels.pop_back();
    testing::internal::CaptureStderr();
    recorder->push_frame(std::move(small));
    recorder->push_frame(make_frame(header, 2));
    EXPECT_EQ(recorder->finish(), 1);
    EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("does not fit"));
  }
  EXPECT_EQ(Bin2Recording(path("a")).frames.at(0).frame_number, 2);
}

// Writes only after the test allows it.
class HeldFormat : public RecordingFormat {
 public:
  HeldFormat(std::shared_future<void> allowed, bool broken)
      : RecordingFormat("held", stereo_header(1, 1)), allowed_(std::move(allowed)), broken_(broken) {}
  // Has to be called here and not left to the base class: once the base destructor runs, virtual
  // calls no longer reach the overrides below.
  ~HeldFormat() override { finish(); }

 private:
  void append_frame(const RecordingFrame&) override {
    // A shared future can be waited for repeatedly: each frame blocks until the promise is kept,
    // and none after that. The failure comes behind the wait, so a test can fill the queue first.
    allowed_.wait();
    if (broken_) throw std::runtime_error("the disk is full");
  }
  uint64_t complete(uint64_t frames) override { return frames; }

  std::shared_future<void> allowed_;
  bool broken_;
};

TEST(FrameRecorder, WritesTheWholeQueueBeforeItEnds) {
  std::promise<void> allow;
  FrameRecorder recorder(std::make_unique<HeldFormat>(allow.get_future(), false));
  for (int i = 0; i < 50; ++i) recorder.push_frame(make_frame(stereo_header(1, 1), i));
  // finish() waits for the held writer, so it gets a thread of its own while this one goes on to
  // set_value(). Should async put the call off until get(), the writer is free by then and the
  // count is the same.
  std::future<uint64_t> written = std::async([&] { return recorder.finish(); });
  allow.set_value();
  EXPECT_EQ(written.get(), 50);
  // After finish() further frames are refused, and a second finish() only repeats the count.
  EXPECT_FALSE(recorder.push_frame(make_frame(stereo_header(1, 1), 51)));
  EXPECT_EQ(recorder.finish(), 50);
}

// Allows the held writer to go on once something was printed.
class AllowOnOutput : public std::stringbuf {
 public:
  explicit AllowOnOutput(std::promise<void>& allow) : allow_(allow) {}
  // std::cerr flushes after each output, which leads here. A second set_value() on the same
  // promise would throw, hence the exchange. The text stays in the buffer for str().
  int sync() override {
    if (!std::exchange(allowed_, true)) allow_.set_value();
    return 0;
  }

 private:
  std::promise<void>& allow_;
  bool allowed_ = false;
};

TEST(FrameRecorder, GivesUpOnASlowWriterAfterItsLimit) {
  std::promise<void> allow;
  AllowOnOutput output(allow);
  FrameRecorder recorder(std::make_unique<HeldFormat>(allow.get_future(), false));
  // The writer takes at most one frame from the queue and then blocks. finish() stops waiting at
  // its limit and prints, which frees the writer through AllowOnOutput. So there is either 1 frame
  // written and 37 left, or 0 and 38.
  for (int i = 0; i < 38; ++i) recorder.push_frame(make_frame(stereo_header(1, 1), i));
  std::streambuf* const standard_error = std::cerr.rdbuf(&output);
  const uint64_t written = recorder.finish();
  // std::cerr needs its own buffer back before output is destroyed, or later messages would go to
  // a dead object.
  std::cerr.rdbuf(standard_error);
  EXPECT_EQ(output.str(), "Queue still had " + std::to_string(38 - written) + " frames\n");
  EXPECT_LE(written, 1);  // none when the writer's thread had not even begun
}

TEST(FrameRecorder, EndsTheRecordingWhenTooMuchWaitsForASlowWriter) {
  std::promise<void> allow;
  FrameRecorder recorder(std::make_unique<HeldFormat>(allow.get_future(), false), 100);
  testing::internal::CaptureStderr();
  // The held writer completes no frame, so push_frame() has to refuse at some point. The bound of
  // 1000 ends the loop even if it does not.
  uint64_t taken = 0;
  while (taken < 1000 && recorder.push_frame(make_frame(stereo_header(1, 1), static_cast<int>(taken)))) ++taken;
  EXPECT_LT(taken, 1000);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("slower than the camera"));
  allow.set_value();
  // The frames accepted before the refusal are still written once the writer may go on.
  EXPECT_EQ(recorder.finish(), taken);
}

TEST(FrameRecorder, AFailedWriteEndsTheRecordingAtOnce) {
  std::promise<void> allow;
  FrameRecorder recorder(std::make_unique<HeldFormat>(allow.get_future(), true));
  for (int i = 0; i < 50; ++i) recorder.push_frame(make_frame(stereo_header(1, 1), i));
  // Capturing starts before the writer is released, since its message may come at any moment after
  // that.
  testing::internal::CaptureStdout();
  testing::internal::CaptureStderr();
  allow.set_value();
  EXPECT_EQ(recorder.finish(), 0);
  EXPECT_THAT(testing::internal::GetCapturedStderr(), HasSubstr("the disk is full"));
  EXPECT_EQ(testing::internal::GetCapturedStdout(), "");
}

// A limit on the size of files stands in for a full disk. It holds for a whole process, so the recording runs in one
// of its own, which gives the number of frames as its exit code.
int record_on_a_full_disk(int format, const std::string& recording, rlim_t room) {
  const pid_t child = ::fork();
  if (child == 0) {
    // An exit code has eight bits: up to 200 frames fit, and 255 is left to tell that an output
    // file could not be opened.
    if (!std::freopen((recording + ".out").c_str(), "w", stdout)) std::_Exit(255);
    if (!std::freopen((recording + ".err").c_str(), "w", stderr)) std::_Exit(255);
    // By default this signal kills a process that exceeds the limit. When it is ignored, the write
    // fails with an error instead, as on a full disk.
    std::signal(SIGXFSZ, SIG_IGN);
    const rlimit limit{room, room};
    ::setrlimit(RLIMIT_FSIZE, &limit);
    const RecordingHeader header = stereo_header(64, 40);
    const auto recorder = MakeFrameRecorder(format, recording, header, recording + ".json");
    for (int number = 1; number <= 200; ++number) recorder->push_frame(make_frame(header, number));
    // _Exit leaves without running destructors or the rest of the test program, of which the child
    // is a copy.
    std::_Exit(static_cast<int>(recorder->finish()));
  }
  int status = 0;
  ::waitpid(child, &status, 0);
  EXPECT_TRUE(WIFEXITED(status));
  return WEXITSTATUS(status);
}

TEST_F(FrameRecorderTest, OnAFullDiskTheFramesUpToThereCanBePlayed) {
  // A frame takes 2 * 64 * 40 = 5120 bytes. With the 16 bytes of the header, 11 frames reach
  // 56336, and a twelfth would need 61456.
  EXPECT_EQ(record_on_a_full_disk(0, path("a.bin"), 60000), 11);
  const std::vector<uint8_t> raw = read_file(path("a.bin"));
  // No piece of the twelfth frame may remain at the end of the file.
  ASSERT_EQ(raw.size(), 16 + 11 * 2 * 64 * 40);
  // The low byte of the image count: 11 frames of 2 cameras, not the 200 frames that were pushed.
  EXPECT_EQ(raw[7], 22);

  // The index needs room too, so the place where the disk ends matters.
  for (rlim_t room = 20000; room < 30000; room += 700) {
    const std::string recording = path(std::to_string(room));
    const int frames = record_on_a_full_disk(1, recording, room);
    EXPECT_GT(frames, 5);
    // The exit code is what finish() reported, so the file must hold exactly as many frames as it
    // claimed.
    EXPECT_EQ(Bin2Recording(recording).frames.size(), frames);
    EXPECT_EQ(std::filesystem::file_size(recording + ".out"), 0);  // no word of success
    EXPECT_GT(std::filesystem::file_size(recording + ".err"), 0);
  }
}

}  // namespace
}  // namespace kr
