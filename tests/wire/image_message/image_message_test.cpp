/*
 * Builds image messages for two made-up cameras and checks their parts: the leading table, the
 * image buffers and the closing description. The description is read in two independent ways, by
 * the small reader Table, which knows only the FlatBuffers layout, and by VerifyImageMessage with
 * the generated accessors. A field that moved in the schema would therefore be noticed by the
 * first even if the second still agreed with itself. The last test gives hand-written words to
 * PartTable::decode.
 */
#include "wire/image_message/ImageMessage.h"

#include <gtest/gtest.h>

#include <cstring>

#include "wire/image_message/PartTable.h"

namespace zell {
namespace {

using vek::net::DataBuffer;
using vek::net::DataView;
using vek::net::SharedData;

// Every call makes a buffer of its own, so equal pointers later on prove sharing and not just
// equal content.
SharedData bytes(size_t count, uint8_t value) {
  const auto buffer = std::make_shared<const DataBuffer>(count, value);
  return vek::net::share(buffer, *buffer);
}

std::array<CameraImage, 2> cameras() {
  const auto camera = [](uint8_t value) {
    // The pixels take 640 * 240 = 153600 bytes. The fill values 10, 11, 20 and 21 differ for all
    // four buffers.
    return CameraImage{640, 240, 77, bytes(640 * 240, value), bytes(32768, value + 1)};
  };
  return {camera(10), camera(20)};
}

// Reads a table as the format's description says, without the schema: the position of a field, or 0.
struct Table {
  const uint8_t* at;
  template <class T>
  T read(int offset) const {
    T value;
    std::memcpy(&value, at + offset, sizeof(value));
    return value;
  }
  template <class T>
  T field(int id, T absent = {}) const {
    const int position = position_of(id);
    return position ? read<T>(position) : absent;
  }
  // An offset counts from the place where it is stored, so the field's position is added once to
  // find the offset and once as its base. The field must be present: position 0 would read the
  // table's link to its vtable instead.
  Table follow(int id) const { return {at + position_of(id) + read<uint32_t>(position_of(id))}; }
  // A vector starts with its length in four bytes, and the offsets of its elements follow. Element
  // 1 is stored at 8, and its offset counts from there.
  Table element(int index) const { return {at + 4 + 4 * index + read<uint32_t>(4 + 4 * index)}; }
  int position_of(int id) const {
    // The vtable lies at the table's address minus the signed number found there. It starts with
    // its own length in bytes and the table's, then has two bytes per field, so field 2 is at 4 +
    // 2 * 2 = 8. A field behind the vtable's end is absent, just like one whose entry is 0.
    const Table vtable{at - read<int32_t>(0)};
    return 4 + 2 * id < vtable.read<uint16_t>(0) ? vtable.read<uint16_t>(4 + 2 * id) : 0;
  }
};

TEST(ImageMessage, HasSixPartsAndSaysWhereTheImagesAre) {
  const auto images = cameras();
  const auto parts = BuildImageMessage(images, "LP123", (1ull << 40) + 3, std::nullopt);
  ASSERT_EQ(parts.size(), 6u);

  // The low half of the second word counts the bytes behind it: 15 words are 60 bytes, less 8
  // makes 52. One buffer of 2 * 153600 + 32768 = 339968 bytes follows, then three sections as
  // buffer, offset and size, each starting where the one before ends.
  const uint32_t table[] = {0x73A94127, 52 | 1 << 16, 1,      1, 339968, 3,    0, 0, 153600,
                            0,          153600,       153600, 0, 307200, 32768};
  ASSERT_EQ(parts[0].size, sizeof(table));
  EXPECT_EQ(std::memcmp(parts[0].bytes.get(), table, sizeof(table)), 0);
  // Shared, not copied.
  EXPECT_EQ(parts[1].bytes, images[0].pixels.bytes);
  EXPECT_EQ(parts[2].bytes, images[1].pixels.bytes);
  EXPECT_EQ(parts[3].bytes, images[0].undistortion.bytes);
  EXPECT_EQ(parts[4].bytes, images[1].undistortion.bytes);

  const Table file{parts[5].bytes.get()};
  const Table root{file.at + file.read<uint32_t>(0)};
  EXPECT_EQ(root.field<uint16_t>(0), 102);
  EXPECT_EQ(std::string(reinterpret_cast<const char*>(root.follow(4).at + 4), root.follow(4).read<uint32_t>(0)),
            "LP123");
  const Table event = root.follow(3);
  EXPECT_EQ(event.field<uint16_t>(0), 419);
  const Table frame = event.follow(7);
  EXPECT_EQ(frame.field<uint64_t>(0), (1ull << 40) + 3);
  for (int i = 0; i < 2; ++i) {
    const Table image = frame.follow(1).element(i);
    EXPECT_EQ(image.field<uint32_t>(1), i);
    EXPECT_EQ(image.follow(2).field<uint32_t>(1), 640);
    EXPECT_EQ(image.follow(2).field<uint32_t>(2), 240);
    // The writer may leave out a field that has its default value, so 1 is accepted both written
    // and absent.
    EXPECT_EQ(image.follow(2).field<uint32_t>(3, 1), 1);
    const float geometry[] = {0.5f, 0.5f, 0.125f, 0.125f};
    for (int id = 4; id < 8; ++id) EXPECT_EQ(image.field<float>(id), geometry[id - 4]);
    EXPECT_EQ(image.field<uint64_t>(8), 77);
    EXPECT_EQ(image.field<uint8_t>(9), i + 1);
    EXPECT_EQ(image.position_of(10), 0);
    EXPECT_EQ(frame.follow(3).element(i).field<uint32_t>(0), i);
    EXPECT_EQ(frame.follow(3).element(i).field<uint8_t>(2), i);
  }
}

TEST(ImageMessage, CarriesTheCalibrationOfEachCamera) {
  const struct {
    CalibrationBinary calibration;
    int code;
    // No value means that the table has no payload, an empty vector that it has one of zero bytes.
    std::array<std::optional<std::vector<uint8_t>>, 2> payloads;
  } cases[] = {
      {{.type_id = 0, .has_blob = true, .blob = {1, 2}, .left = {}, .right = {}}, 1, {{{{1, 2}}, {{1, 2}}}}},
      {{.type_id = 1, .has_blob = false, .blob = {}, .left = {1}, .right = {}}, 2, {{{{0, 0, 0x80, 0x3F}}, {{}}}}},
      {{.type_id = 4, .has_blob = true, .blob = {}, .left = {}, .right = {}}, 6, {{{{}}, {{}}}}},
      {{.type_id = 5, .has_blob = true, .blob = {1}, .left = {}, .right = {}}, 0, {}},
  };
  // Types 0 and 4 give the same blob to both cameras. Type 1 has numbers for each side, written as
  // little-endian floats: 1 becomes 00 00 80 3F, and the empty right side still gets a payload.
  // Type 5 ends as code 0 without a payload, though its table is there.
  for (const auto& [calibration, code, payloads] : cases) {
    SCOPED_TRACE(calibration.type_id);
    const auto parts = BuildImageMessage(cameras(), "", 0, calibration);
    const auto* message = VerifyImageMessage(parts.back());
    ASSERT_TRUE(message);
    for (int i = 0; i < 2; ++i) {
      const auto* table = message->event()->image_frame()->images()->Get(i)->calibration();
      ASSERT_TRUE(table);
      EXPECT_EQ(table->code(), code);
      EXPECT_EQ(table->width(), 640u);
      EXPECT_EQ(table->height(), 240u);
      ASSERT_EQ(table->payload() != nullptr, payloads[i].has_value());
      if (payloads[i]) {
        EXPECT_EQ(std::vector(table->payload()->begin(), table->payload()->end()), payloads[i]);
      }
    }
  }
}

TEST(ImageMessage, DamagedDescriptionsAreRefused) {
  EXPECT_FALSE(VerifyImageMessage({}));
  const auto parts = BuildImageMessage(cameras(), "LP123", 5, std::nullopt);
  const DataView whole = parts.back();
  EXPECT_TRUE(VerifyImageMessage(whole));
  for (size_t size = 0; size < whole.size; ++size) {
    // A copy of exactly this length, so that no bytes of the whole description lie behind the cut.
    const std::vector<uint8_t> cut(whole.data, whole.data + size);
    EXPECT_FALSE(VerifyImageMessage(cut)) << size;
  }
}

TEST(PartTable, OnlySoundTablesAreRead) {
  const auto decode = [](std::vector<uint32_t> words) {
    // The words are gone after the call, so whatever the tests read from the table must be its own
    // copy.
    return PartTable::decode({words.data(), words.size() * sizeof(uint32_t)});
  };
  const auto table = decode({
      0x73A94127,
      36 | 1 << 16,
      2,
      1,
      100,
      7,
      50,
      1,
      1,
      10,
      40,
  });
  EXPECT_TRUE(table);
  ASSERT_EQ(table->buffers.size(), 2u);
  EXPECT_EQ(table->buffers[1].type, 7u);
  // This section ends at 10 + 40 = 50, exactly the size of buffer 1, so it is the longest that
  // fits at that offset.
  EXPECT_EQ(table->sections[0].size, 40u);

  const std::vector<uint32_t> refused[] = {
      {},
      {0x73A94127, 0 | 1 << 16},
      {0x73A94127, 36 | 2 << 16, 2, 1, 100, 7, 50, 1, 1, 10, 40},          // another version
      {0x73A94127, 32 | 1 << 16, 2, 1, 100, 7, 50, 1, 1, 10, 40},          // another length
      {0x73A94127, 36 | 1 << 16, 2, 1, 100, 7, 50, 1, 2, 10, 40},          // a buffer that isn't there
      {0x73A94127, 36 | 1 << 16, 2, 1, 100, 7, 50, 1, 1, 10, 41},          // out of the buffer
      {0x73A94127, 36 | 1 << 16, 2, 1, 100, 7, 50, 1, 1, 20, 0xFFFFFFF0},  // the same, wrapping
      {0x73A94127, 36 | 1 << 16, 2, 1, 100, 7, 50, 2, 1, 10, 40},          // fewer sections than announced
      {0x73A94127, 36 | 1 << 16, 0xFFFFFFFF, 1, 100, 7, 50, 1, 1, 10, 40},
      {0x73A94127, 20 | 1 << 16, 2, 1, 100, 7, 50},  // ends before the sections
  };
  // In the wrapping case 20 + 0xFFFFFFF0 is 4 in 32 bits, which would look as if it lay within the
  // 50 bytes.
  for (const auto& words : refused) EXPECT_FALSE(decode(words)) << testing::PrintToString(words);

  // Every count is within its maximum, and yet the whole is longer than any receiver takes.
  const PartTable long_table{.buffers{12, {.size = 9}}, .sections{13, {.size = 9}}};
  // Four words for the start and the two counts, 12 buffers of 8 bytes and 13 sections of 12: 16 +
  // 96 + 156 = 268. Each section fits its buffer, so only the length is left as a reason to
  // refuse.
  EXPECT_EQ(long_table.encode().size(), 268u);
  EXPECT_FALSE(PartTable::decode(long_table.encode()));
}

}  // namespace
}  // namespace zell
