// Recordings that others wrote, and recordings that are damaged or meant to do harm.
#include <gmock/gmock.h>
#include <sys/resource.h>

#include <span>

#include "cameras/recording/Bin2Recording.h"
#include "cameras/recording/GrayJpeg.h"
#include "tests/cameras/recording/Mp4Builder.h"
#include "tests/cameras/recording/TestRecording.h"

namespace kr {
namespace {

using namespace std::string_literals;

// The short and the long forms of CBOR numbers mixed, as another writer might choose them.
std::string header_map(char frames, const std::string& more = "") {
  // 0xA7 opens a CBOR map of seven pairs. Six are written here, so more has to be exactly one
  // pair; by default it is an unknown key with null, which the reader has to pass over. frames
  // goes in as a single byte and must stay below 24. Two cameras of 16 by 8 pixels match the 16 by
  // 16 images of jpeg(). Literals are split where a hex escape would swallow the next letter.
  return "\xA7\x6A"s + "num_frames" + frames + "\x6Bnum_cameras\x02\x6B" + "frame_width\x18\x10\x6C" +
         "frame_height\x19\0\x08\x77"s + "visible_light_filtering\x01\x6B" + "calibration\x62{}" +
         (more.empty() ? "\x61?\xF6" : more);
}

// Seven pairs again, more being the last. number serves as frame number and as timestamp, and it
// too must stay below 24.
std::string frame_map(char number, const std::string& more = "") {
  return "\xA7\x64gain\x03\x6Billuminated\x01\x68"s + "exposure\x05\x6C" + "frame_number" + number + "\x69timestamp" +
         number + "\x6Bpulse_width\x07" + (more.empty() ? "\x61?\xF6" : more);
}

Sample jpeg(uint8_t gray, uint32_t width = 16, uint32_t height = 16) {
  GrayJpegEncoder encoder(width, height);
  const std::span<const uint8_t> bytes = encoder.encode(std::vector<uint8_t>(size_t{width} * height, gray));
  return {bytes.begin(), bytes.end()};
}

class Bin2RecordingTest : public RecordingTest {
 protected:
  Bin2Recording load(const std::string& bytes) const {
    std::filesystem::remove(path("a.bin2"));  // writing over a file waits for the disk
    // The temporary stream is closed at the end of this statement, so the bytes are in the file
    // before the reader opens it.
    std::ofstream(path("a.bin2"), std::ios::binary) << bytes;
    return Bin2Recording(path("a.bin2"));
  }

  Bin2Recording load(const Sample& header, const std::vector<Sample>& metadata, const std::vector<Sample>& images) {
    Mp4Builder builder({});
    builder.add_track("vide", images);
    builder.add_track("FRM\0"s, metadata);
    if (!header.empty()) builder.add_track("HDR\0"s, {header});
    return load(builder.build());
  }

  // Gives the message of the exception, or "none" when the file loads. Only a runtime_error is
  // caught; an exception of another kind gets out and fails the test.
  std::string error(const Sample& header, const std::vector<Sample>& metadata = {},
                    const std::vector<Sample>& images = {}) {
    try {
      load(header, metadata, images);
    } catch (const std::runtime_error& error) {
      return error.what();
    }
    return "none";
  }
};

TEST_F(Bin2RecordingTest, ReadsOtherWritersLayouts) {
  const Mp4Layout layouts[] = {
      {},
      {.index_first = true},
      {.samples_per_chunk = 2},
      {.samples_per_chunk = 100, .wide_offsets = true},
      {.index_first = true, .wide_boxes = true, .unknown_boxes = true, .reversed_boxes = true},
      {.samples_per_chunk = 3, .wide_offsets = true, .wide_boxes = true, .unknown_boxes = true},
  };
  for (const Mp4Layout& layout : layouts) {
    SCOPED_TRACE(&layout - layouts);
    Mp4Builder builder(layout);
    builder.add_track("soun", {"noise"});
    builder.add_track("FRM\0"s, {frame_map(1), frame_map(2) + "ignored", frame_map(3), frame_map(4), frame_map(5)});
    builder.add_track("HDR\0"s, {header_map(5)});
    builder.add_track("vide", {jpeg(0), jpeg(50), jpeg(100), jpeg(150), jpeg(200)});
    const Bin2Recording recording = load(builder.build());
    EXPECT_EQ(recording.calibration, "{}");
    ASSERT_EQ(recording.frames.size(), 5);
    for (int i = 0; i < 5; ++i) {
      EXPECT_EQ(recording.frames[i].timestamp, i + 1);
      const cv::Mat image = recording.decode_image(i);
      EXPECT_EQ(image.size(), cv::Size(16, 16));
      // JPEG is lossy, so the gray may be off a little, but by far less than the 50 between
      // neighbouring frames: a mixed-up image would be noticed.
      EXPECT_NEAR(image.at<uint8_t>(15, 15), 50 * i, 8);
    }
  }
}

TEST_F(Bin2RecordingTest, TellsWhatIsWrong) {
  // 0xFA starts a four-byte float, and 0x3F800000 is 1.0. Below, 0x8F and 0x90 open arrays of 15
  // and 16 elements, one too few for a pose and just enough.
  const std::string float_1 = "\xFA\x3F\x80\0\0"s;
  std::string fifteen = "\x8F", sixteen = "\x90";
  for (int i = 0; i < 15; ++i) fifteen += float_1;
  for (int i = 0; i < 16; ++i) sixteen += float_1;

  EXPECT_EQ(error(""), "Failed to read metadata header sample");
  // A map without a stated length, closed at once by 0xFF, is refused as a root although it is a
  // map.
  EXPECT_EQ(error("\xBF\xFF"), "CBOR root is not a map");
  EXPECT_EQ(error("\x01"), "CBOR root is not a map");
  EXPECT_EQ(error("\xA1\x01\x01"), "CBOR key is not a string");
  EXPECT_EQ(error("\xA0"), "Field not found: num_frames");
  EXPECT_THAT(error("\xA2\x01"), testing::StartsWith("Failed to load CBOR root. Bytes read: "));
  EXPECT_EQ(error(header_map(0)), "none");

  const std::string header = header_map(1);
  EXPECT_EQ(error(header), "Failed to read metadata for frame: 1");
  EXPECT_EQ(error(header, {"\xA1\x64gain\x01"}), "Field not found: exposure");
  EXPECT_EQ(error(header, {frame_map(1)}), "Failed to read image for frame: 1");
  EXPECT_EQ(error(header, {frame_map(1, "\x69head_pose"s + sixteen)}, {jpeg(9)}), "none");
  // No image is given from here on: the metadata is read first, so its error is told and not the
  // missing image.
  EXPECT_EQ(error(header, {frame_map(1, "\x69head_pose"s + fifteen)}),
            "Unexpected cbor array size: expecting: 16, received: 15");
  // 0x82 opens an array of two matrices, the second one number short. The case after it gives
  // sixteen numbers without the outer array.
  EXPECT_EQ(error(header, {frame_map(1, "\x6A"s + "extrinsics\x82" + sixteen + fifteen)}),
            "Unexpected cbor array size: expecting: 16, received: 15");
  EXPECT_EQ(error(header, {frame_map(1, "\x6A"s + "extrinsics" + sixteen)}),
            "Unexpected value type for key: extrinsics");
  std::string text_flag = frame_map(1);
  text_flag.replace(text_flag.find("illuminated") + 11, 1, "\x61y");
  EXPECT_EQ(error(header, {text_flag}), "Unexpected value type for key: illuminated");
}

TEST_F(Bin2RecordingTest, RefusesImagesThatAreNotTheFrames) {
  const std::string good = jpeg(9);
  const auto image_error = [&](const Sample& image) { return error(header_map(1), {frame_map(1)}, {image}); };
  EXPECT_EQ(image_error(good), "none");
  // The header asks for two cameras of 8 rows, 16 in all; this image has the rows of only one.
  EXPECT_THAT(image_error(jpeg(9, 16, 8)), testing::StartsWith("JPEG: "));
  EXPECT_THAT(image_error(good.substr(0, good.size() - 2)), testing::StartsWith("JPEG: "));
  EXPECT_THAT(image_error("no image"), testing::StartsWith("JPEG: "));
  // The first damage in the file is the one that is told.
  EXPECT_THAT(error(header_map(3), {frame_map(1), frame_map(2)}, {good, "no image"}), testing::StartsWith("JPEG: "));
}

TEST_F(Bin2RecordingTest, RefusesImagesThatNeedTablesOfTheOneBefore) {
  std::string bare = jpeg(9);
  for (const char* marker : {"\xFF\xDB", "\xFF\xC4"}) {
    // A segment is two marker bytes and a big-endian length that counts itself but not the marker:
    // a length of 00 43 is 67, so 69 bytes go. The search repeats because there may be several
    // segments of a kind.
    for (size_t table; (table = bare.find(marker)) != std::string::npos;)
      bare.erase(table, 2 + (uint8_t(bare[table + 2]) << 8 | uint8_t(bare[table + 3])));
  }
  // The first image brings the tables, so a decoder that kept them between frames would accept the
  // second.
  EXPECT_THAT(error(header_map(2), {frame_map(1), frame_map(2)}, {jpeg(9), bare}), testing::StartsWith("JPEG: "));
}

TEST_F(Bin2RecordingTest, HostileFilesGetLittleMemory) {
  const auto peak_megabytes = [] {
    rusage usage{};
    ::getrusage(RUSAGE_SELF, &usage);
    // Linux gives the peak in kilobytes. It never falls, so one comparison at the end covers all
    // cases in between.
    return usage.ru_maxrss / 1024;
  };
  const long before = peak_megabytes();

  // Nine bytes that announce an array or a map of billions, alone and nested.
  for (const std::string& announced :
       {"\x9B\0\0\0\0\x0F\xFF\xFF\xFF"s, "\xBB\0\0\0\0\x0F\xFF\xFF\xFF"s, "\xA1\x61x\x9B\0\0\0\0\x0F\xFF\xFF\xFF"s,
        "\x9F\x9A\x0F\xFF\xFF\xFF"s, "\x9B\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF"s, "\x7B\0\0\0\0\x0F\xFF\xFF\xFF"s})
    EXPECT_THAT(error(announced), testing::StartsWith("Failed to load CBOR root")) << testing::PrintToString(announced);
  // Each array opens inside the one before, so a parser that calls itself for each level must stop
  // before the stack runs out.
  EXPECT_THAT(error(std::string(100000, '\x9F')), testing::StartsWith("Failed to load CBOR root"));

  // 0x00030D40 is 200000 and that many elements do follow: the count is true, and the array is
  // refused all the same.
  EXPECT_THAT(error("\xA1\x61x\x9A\x00\x03\x0D\x40"s + std::string(200'000, '\x01')),
              testing::StartsWith("Failed to load CBOR root"));

  // A number of frames that are not there.
  std::string many = header_map(0);
  // The count becomes 2^64 - 1. Frame 1 is read, and the search must end at frame 2, the first
  // that is missing.
  many.replace(many.find("num_frames") + 10, 1, "\x1B\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF");
  EXPECT_EQ(error(many, {frame_map(1)}, {jpeg(9)}), "Failed to read metadata for frame: 2");

  // A small image that claims to be 65500 pixels wide and high, with a header to match.
  std::string huge_header = header_map(1);
  // 0xFFDC is 65500, and 0x7FEE is 32750, which two cameras double to 65500. The offsets skip the
  // names of the keys.
  huge_header.replace(huge_header.find("frame_width") + 11, 2, "\x19\xFF\xDC");
  huge_header.replace(huge_header.find("frame_height") + 12, 3, "\x19\x7F\xEE");
  std::string huge_image = jpeg(9);
  // Height and width stand behind the marker (2 bytes), the length (2) and the precision (1). At
  // one byte per pixel the image would take over 4 GB.
  huge_image.replace(huge_image.find("\xFF\xC0") + 5, 4, "\xFF\xDC\xFF\xDC");
  EXPECT_THAT(error(huge_header, {frame_map(1)}, {huge_image}), testing::StartsWith("JPEG: "));

  EXPECT_LT(peak_megabytes() - before, 200);
}

// Every way to cut the file short and a wrong value in every byte: an exception or a recording, never a crash.
TEST_F(Bin2RecordingTest, SurvivesDamageAnywhere) {
  Mp4Builder builder({.index_first = true, .samples_per_chunk = 2});
  builder.add_track("vide", {jpeg(0), jpeg(200)});
  builder.add_track("FRM\0"s, {frame_map(1), frame_map(2)});
  builder.add_track("HDR\0"s, {header_map(2)});
  const std::string whole = builder.build();
  EXPECT_EQ(load(whole).frames.size(), 2);

  for (size_t length = 0; length < whole.size(); ++length) EXPECT_ANY_THROW(load(whole.substr(0, length))) << length;
  for (size_t i = 0; i < whole.size(); ++i) {
    // Flips the lowest bit, the highest and all eight. Damage may go unnoticed, as in a pixel, so
    // a normal return is fine too.
    for (const int change : {0x01, 0x80, 0xFF}) {
      std::string damaged = whole;
      damaged[i] = static_cast<char>(damaged[i] ^ change);
      try {
        load(damaged);
      } catch (const std::exception&) {
      }
    }
  }
}

TEST_F(Bin2RecordingTest, MissingFilesThrow) {
  EXPECT_ANY_THROW(Bin2Recording(path("none.bin2")));
  EXPECT_ANY_THROW(Bin2Recording(path("")));
}

}  // namespace
}  // namespace kr
