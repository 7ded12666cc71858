// Recordings played as the frames of a fake camera.
#include <gmock/gmock.h>
#include <zstd.h>

#include <sstream>

#include "calibration/FlatCalibration.h"
#include "cameras/recording/Bin2Capture.h"
#include "cameras/recording/FrameRecorder.h"
#include "cameras/recording/RecordingCalibration.h"
#include "cameras/recording/VideoCapture.h"
#include "foundation/system/ExitRequest.h"
#include "tests/cameras/recording/TestRecording.h"

namespace zell::fake {
namespace {

using kr::make_frame;
using kr::RecordingFrame;
using kr::stereo_header;

constexpr auto kRoot = ResourceLocation::Root;

// Gives the exception's text or "none", so one comparison covers both success and the exact
// failure. What is not a std::exception passes through.
template <typename Call>
std::string error_of(Call&& call) {
  try {
    call();
  } catch (const std::exception& error) {
    return error.what();
  }
  return "none";
}

class PlaybackTest : public kr::RecordingTest {
 protected:
  const std::string flat_calibration_ = FlatCalibration({1, 40, 3}, "zell").to_json().ToString();

  // The header describes two pictures of 64 x 40, one above the other, so each frame must bring 64
  // * 80 = 5120 pixels. Format 0 is used for .bin and 1 for .bin2.
  std::string record(int format, const std::string& name, std::vector<RecordingFrame> frames) {
    kr::RecordingHeader header = stereo_header(64, 40);
    header.calibration = flat_calibration_;
    const auto recorder = MakeFrameRecorder(format, path(name), header, path("calibration.json"));
    for (RecordingFrame& frame : frames) recorder->push_frame(std::move(frame));
    recorder->finish();
    return path(name);
  }

  std::string record(int format, const std::string& name, uint64_t count) {
    std::vector<RecordingFrame> frames;
    for (uint64_t number = 1; number <= count; ++number) frames.push_back(make_frame(stereo_header(64, 40), number));
    return record(format, name, std::move(frames));
  }

  // 128 x 40 is the two pictures side by side, unlike the recording's 64 x 80. At 115 fps a frame
  // lasts 1000000 / 115 = 8695 microseconds, rounded down.
  static CaptureDeviceCharacteristics characteristics() {
    auto result = CaptureDeviceCharacteristics::GetDefault(1);
    result.frameWidth = 128;
    result.frameHeight = 40;
    result.fps = 115;
    return result;
  }

  VideoCapture open_bin(const std::string& recording, bool looping = false, bool load_video = true) const {
    return {characteristics(), recording, path("calibration.json"), looping, load_video, kRoot};
  }
};

// Copies the whole buffer behind the image, which equals its pixels only if the rows have no gaps.
// An empty image gives an empty list.
std::vector<uint8_t> pixels(const cv::Mat& image) {
  return {image.datastart, image.dataend};
}

TEST_F(PlaybackTest, BinPlaysFrameForFrame) {
  const std::string recording = record(0, "a.bin", 3);
  for (const bool looping : {false, true}) {
    VideoCapture video = open_bin(recording, looping);
    EXPECT_EQ(video.frame_size(), (Size{64, 80}));
    EXPECT_EQ(video.image_count(), 2);
    EXPECT_EQ(video.calibration()->type_name(), "zell");
    EXPECT_EQ(video.timestamp(), 0);
    for (uint64_t number = 1; number <= 4; ++number) {
      cv::Mat image;
      bool illuminated = false;
      // The fourth read wraps to frame 1 when looping; otherwise it fails and leaves the image
      // empty, which skips the pixel checks below.
      EXPECT_EQ(video.read(image, illuminated), looping || number <= 3);
      EXPECT_EQ(video.timestamp(), 8695 * number);  // also at the end
      if (image.empty()) continue;
      EXPECT_EQ(pixels(image), make_frame(stereo_header(64, 40), (number - 1) % 3 + 1).pixels);
      // Frame 2 counts as lit too, although make_frame() calls it dark: a .bin keeps no flag, and
      // no frame here has the marker.
      EXPECT_TRUE(illuminated);
      image.setTo(0);  // the recording must not notice
    }
  }
}

TEST_F(PlaybackTest, BinKnowsDarkFramesByTheirMarker) {
  std::vector<RecordingFrame> frames;
  for (uint64_t number = 0; number < 4; ++number) {
    frames.push_back(make_frame(stereo_header(64, 40), number));
    // The marker is four zero pixels in the last row of the upper picture, row 39, columns 4 to 7.
    // Unmarked pixels there are not 0: in frame 0 they would be 41 and 42.
    if (number % 2 == 0) std::fill_n(frames.back().pixels.begin() + 39 * 64 + 4, 4, 0);
  }
  VideoCapture video = open_bin(record(0, "a.bin", std::move(frames)), true);
  EXPECT_EQ(video.illumination_pattern(), IlluminationPattern::Alternating);
  cv::Mat image;
  bool illuminated = true;
  video.read(image, illuminated);
  EXPECT_FALSE(illuminated);
  video.read(image, illuminated);
  EXPECT_TRUE(illuminated);
}

TEST_F(PlaybackTest, BinWithoutVideoHasOnlyItsCalibration) {
  VideoCapture video = open_bin(record(0, "a.bin", 3), true, false);
  cv::Mat image;
  bool illuminated;
  EXPECT_FALSE(video.read(image, illuminated));
  EXPECT_EQ(video.illumination_pattern(), IlluminationPattern::NoneLit);
  EXPECT_TRUE(video.calibration());
}

TEST_F(PlaybackTest, BinMayBeCompressed) {
  const std::vector<uint8_t> plain = kr::read_file(record(0, "a.bin", 3));
  std::vector<uint8_t> packed(ZSTD_compressBound(plain.size()));
  // The bound gives room for the worst case; the returned length then cuts off the unused rest.
  packed.resize(ZSTD_compress(packed.data(), packed.size(), plain.data(), plain.size(), 1));
  kr::write_file(path("b.bin.zst"), packed);
  VideoCapture video = open_bin(path("b.bin.zst"));
  cv::Mat image;
  bool illuminated;
  EXPECT_TRUE(video.read(image, illuminated));
  EXPECT_EQ(pixels(image), make_frame(stereo_header(64, 40), 1).pixels);
}

TEST(IdxImages, HeaderMustFitTheFile) {
  using namespace std::string_literals;
  const std::string magic = "\0\0\x08\x03"s, zero = "\0\0\0\0"s, one = "\0\0\0\x01"s, three = "\0\0\0\x03"s;
  const std::string most = "\xFF\xFF\xFF\xFF"s;
  const auto read = [](const std::string& file) {
    return error_of([&] {
      std::istringstream stream(file);
      kr::ReadIdxImages(stream);
    });
  };
  // One image of one row and three columns makes 3 values, so 3 bytes fit as single bytes and 12
  // as four-byte values.
  EXPECT_EQ(read(magic + one + one + three + "abc"), "none");
  EXPECT_EQ(read(magic + one + one + three + "abc_abc_abc_"), "none");  // values of four bytes
  EXPECT_EQ(read(magic + zero + three + three), "none");
  EXPECT_EQ(read("\0\0\x08\x01"s + one + one + three + "abc"), "Unrecognized magic number");
  EXPECT_EQ(read(""), "Unrecognized magic number");
  EXPECT_EQ(read(magic + one + "\0"s), "Attempted to read 4 bytes, but actually read 1 bytes from istream.");
  EXPECT_EQ(read(magic + one + one + three + "abcd"), "Insufficient amount of data in file");
  EXPECT_EQ(read(magic + one + one + three + "ab"), "Insufficient amount of data in file");
  // 6 bytes would be two per value, a width that is not supported.
  EXPECT_EQ(read(magic + one + one + three + "abcabc"), "Unrecognized file content type");
  // A file with no images may not have data, nor may one with three images have zero rows.
  EXPECT_EQ(read(magic + zero + one + one + "a"), "Invalid header in file");
  EXPECT_EQ(read(magic + three + zero + one), "Invalid header in file");
  // Products beyond 64 bits, one of which wraps around to 0.
  EXPECT_EQ(read(magic + most + most + most), "Insufficient amount of data in file");
  // 2^31 * 2^31 * 4 = 2^64, which is 0 in 64 bits and would seem to match the missing data.
  EXPECT_EQ(read(magic + "\x80\0\0\0\x80\0\0\0\0\0\0\x04"s), "Insufficient amount of data in file");
}

TEST_F(PlaybackTest, TheEndOfTheProgramWaitsForNoRecording) {
  record(0, "a.bin", 3);
  zell::exit_requested = true;
  const std::string error = error_of([this] { open_bin(path("a.bin")); });
  // Reset at once, as the flag is global and later tests load recordings too. error_of() catches
  // the exception, so this line is reached.
  zell::exit_requested = false;
  EXPECT_EQ(error, "Loading was given up: the program ends");
}

TEST_F(PlaybackTest, BinDropsAnImageWithoutPartner) {
  record(0, "a.bin", 1);
  // Three images of 1 x 1: a and b make one frame, c is left over.
  kr::write_file(path("odd.bin"), {0, 0, 8, 3, 0, 0, 0, 3, 0, 0, 0, 1, 0, 0, 0, 1, 'a', 'b', 'c'});
  VideoCapture video = open_bin(path("odd.bin"));
  cv::Mat image;
  bool illuminated = false;
  EXPECT_TRUE(video.read(image, illuminated));
  EXPECT_EQ(pixels(image), (std::vector<uint8_t>{'a', 'b'}));
  EXPECT_TRUE(illuminated);  // too small for a marker
  EXPECT_FALSE(video.read(image, illuminated));
}

TEST_F(PlaybackTest, CalibrationFilesOfOneBinRecording) {
  const std::string recording = record(0, "a.bin", 1);
  const auto open = [&](const std::string& name, const std::string& text, const std::string& backend = "uvc") {
    kr::write_file(path(name), {text.begin(), text.end()});
    auto kind = characteristics();
    kind.captureBackend = backend;
    return error_of([&] { VideoCapture(kind, recording, path(name), false, true, kRoot); });
  };
  std::string numbers;
  // 70 numbers here; with one more the text has the 71 that are accepted, while 70 and 72 are
  // refused.
  for (int i = 0; i < 70; ++i) numbers += "0.5 ";
  EXPECT_EQ(open("a.txt", numbers + "1"), "none");
  EXPECT_EQ(open("a.txt", numbers), "FakeCapture incorrect calibration length");
  EXPECT_EQ(open("a.txt", numbers + "1 2"), "FakeCapture incorrect calibration length");
  EXPECT_EQ(open("a.txt", numbers + "1", "other"), "FakeCapture unsupported capture_backend");
  EXPECT_EQ(open("a.cal", "{}"), "FakeCapture unsupported calibration extension");
  EXPECT_EQ(open("a.json", "{}"), "FakeCapture Unsupported json calibration");
  EXPECT_EQ(open("a.json", "no json"), "Value is not a hash");
  EXPECT_EQ(open("a.json", flat_calibration_), "none");
}

TEST(LoadCalibrationFromJson, FindsTheModel) {
  const auto load = [](const std::string& text) {
    JsonValue json;
    EXPECT_TRUE(JsonValue::Parse(text, json));
    const auto calibration = LoadCalibrationFromJson(json, 640, 480);
    return calibration ? calibration->type_name() : "none";
  };
  EXPECT_EQ(load(R"({"name":"flat","format":"zell","data":[1,2]})"), "zell");
  // Distortion grids cannot be read, so the next form that fits is taken.
  EXPECT_EQ(load(R"({"intrinsics":[{"distortionModel":"GRID_INVERSE"}],"name":"flat","format":"x","data":[]})"), "x");
  EXPECT_EQ(load(R"({"cameras":[{"calibration":{"name":"KR_kb_rad4"}}]})"), "kbrad4");
  EXPECT_EQ(load(R"({"cameras":[],"name":7})"), "none");
  EXPECT_ANY_THROW(load(R"({"name":"fisheye"})"));
  EXPECT_ANY_THROW(load("[]"));
}

TEST_F(PlaybackTest, Bin2PlaysAtTheRecordedPace) {
  const std::string recording = record(1, "a.bin2", 3);
  Bin2Capture video(recording, true, kRoot, std::nullopt);
  EXPECT_EQ(video.frame_size(), (Size{64, 80}));
  EXPECT_EQ(video.image_count(), 2);
  EXPECT_EQ(video.illumination_pattern(), IlluminationPattern::Alternating);
  // The recorded times are 11111 microseconds apart, and 1000000 / 11111 = 90.0009.
  EXPECT_NEAR(video.recorded_fps(), 90.0009, 1e-4);

  std::vector<uint8_t> first;
  for (uint64_t number = 1; number <= 4; ++number) {
    cv::Mat image;
    bool illuminated = false;
    ASSERT_TRUE(video.read(image, illuminated));
    // Playback time starts at one frame's length, not at the recorded 12111, and runs on past the
    // loop: the fourth read is at 44444.
    EXPECT_EQ(video.timestamp(), 11111 * number);
    EXPECT_EQ(illuminated, number != 2);
    // Compression changes pixels, so the second showing of frame 1 is compared with the first
    // instead of with make_frame().
    if (number == 1) first = pixels(image);
    if (number == 4) {
      EXPECT_EQ(pixels(image), first);
    }
    image.setTo(0);  // the recording must not notice
  }
  EXPECT_TRUE(video.set_fps(45));
  const uint64_t before = video.timestamp();
  cv::Mat image;
  bool illuminated;
  video.read(image, illuminated);
  // At 45 fps the recorded gaps are stretched to 1000000 / 45 = 22222, about twice 11111.
  EXPECT_NEAR(static_cast<double>(video.timestamp() - before), 22222, 1);
  EXPECT_EQ(Bin2Capture(recording, true, kRoot, 30).fps(), 30);

  Bin2Capture once(recording, false, kRoot, std::nullopt);
  for (int i = 0; i < 3; ++i) EXPECT_TRUE(once.read(image, illuminated));
  EXPECT_FALSE(once.read(image, illuminated));
}

TEST_F(PlaybackTest, Bin2GivesHeadPosesAndRefusesCameraPoses) {
  std::vector<RecordingFrame> frames;
  for (uint64_t number = 0; number < 3; ++number) frames.push_back(make_frame(stereo_header(64, 40), number));
  frames[0].head_pose.emplace();
  // Index 12 is row 0 of column 3, as 3 * 4 + 0 = 12: the matrix is stored column by column.
  frames[0].head_pose->at(12) = 7;
  // Two matrices of 16 numbers. They are refused when the frame is read, not when the file is
  // opened.
  frames[2].extrinsics.emplace(32);
  Bin2Capture video(record(1, "a.bin2", std::move(frames)), false, kRoot, std::nullopt);
  cv::Mat image;
  bool illuminated;
  video.read(image, illuminated);
  EXPECT_EQ(video.head_pose()(0, 3), 7);
  video.read(image, illuminated);
  // A frame without a pose gives the identity instead of keeping the last pose.
  EXPECT_EQ(video.head_pose(), Matrix4f::Identity());
  EXPECT_EQ(error_of([&] { video.read(image, illuminated); }), "Unsupported");
}

// Rates and times come from files and from users.
TEST_F(PlaybackTest, OddRatesAndTimesDoNoHarm) {
  std::vector<RecordingFrame> frames;
  // The second time goes backwards, and the third is almost 2^64 away from it.
  for (const uint64_t time : {uint64_t{5000}, uint64_t{10}, UINT64_MAX}) {
    frames.push_back(make_frame(stereo_header(64, 40), 1));
    frames.back().timestamp = time;
  }
  Bin2Capture jumping(record(1, "a.bin2", std::move(frames)), true, kRoot, std::nullopt);
  cv::Mat image;
  bool illuminated;
  for (int i = 0; i < 2; ++i) jumping.read(image, illuminated);
  EXPECT_EQ(jumping.timestamp(), 0);
  jumping.read(image, illuminated);

  Bin2Capture single(record(1, "b.bin2", 1), true, kRoot, std::nullopt);
  // One frame has no gap to measure, so 90 is the rate it falls back on.
  EXPECT_EQ(single.fps(), 90);
  single.read(image, illuminated);
  EXPECT_EQ(single.timestamp(), 11);
  EXPECT_FALSE(single.set_fps(0));
  EXPECT_FALSE(single.set_fps(-1));

  record(0, "a.bin", 1);
  auto kind = characteristics();
  kind.fps = 0;
  VideoCapture still(kind, path("a.bin"), path("calibration.json"), true, true, kRoot);
  EXPECT_TRUE(still.read(image, illuminated));
  // Without a frame rate there is no frame length to add, so time stands still while images still
  // come.
  EXPECT_EQ(still.timestamp(), 0);
  EXPECT_FALSE(still.set_fps(0));
  // Negative rates are taken here, unlike in Bin2Capture above.
  EXPECT_TRUE(still.set_fps(-1));
  EXPECT_TRUE(still.read(image, illuminated));
}

}  // namespace
}  // namespace zell::fake
