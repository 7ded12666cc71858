// Recordings of tracking frames, in files as other versions write and read them.
#include <gtest/gtest.h>

#include <array>
#include <string>

#include "ZellC.h"
#include "client/recording/ProtobufFileStream.h"
#include "client/recording/ProtobufMessageIO.h"
#include "tests/TemporaryDirectory.h"
#include "wire/protocol/Message.pb.h"

namespace {

using namespace std::string_literals;

// Writes frames through the C recording functions, reads them back, and compares the files byte by
// byte where the format matters. A Frame serves as the source of a write and as the target of a
// read, with its hands directly behind the event. The fixture keeps one handle and one path, and
// opening again closes the earlier recording first, so a test can write and then read the same
// file. Errors in the data close a recording, while calls in the wrong mode or with too small a
// buffer are merely refused. The last two tests use the message helpers without a recording.
struct Frame {
  ZellTrackingEvent event{};
  std::array<ZellHand, 2> hands{};

  explicit Frame(int64_t id, uint32_t hand_count = 0) {
    event.frame_id = id;
    event.hand_count = hand_count;
    // The pointer leads into this same object, so a copied Frame would still refer to the hands of
    // the original.
    event.hands = hands.data();
    for (uint32_t i = 0; i < hand_count; ++i) hands[i].id = i + 1;
  }
};

class Recording : public testing::Test {
 protected:
  ~Recording() override { ZellRecordingClose(&recording); }

  eZellResult open(uint32_t mode) {
    // Closing writes out what is still in memory, which reading the same path depends on. The
    // reset to null keeps the old handle from being closed twice if the open fails.
    ZellRecordingClose(&recording);
    recording = nullptr;
    return ZellRecordingOpen(&recording, path.c_str(), mode);
  }
  uint32_t mode() {
    ZellRecordingStatus status;
    ZellRecordingGetStatus(recording, &status);
    return status.mode;
  }
  eZellResult write(const Frame& frame, uint64_t* written = nullptr) {
    return ZellRecordingWrite(recording, &frame.event, written);
  }

  TemporaryDirectory directory;
  const std::string path = (directory.path() / "frames").string();
  ZellRecording recording = nullptr;
};

TEST_F(Recording, GivesBackWhatWasWritten) {
  // The enumerator is converted to int because all values in the braces must have one type.
  for (const uint32_t gzip : {0, int{ZellRecordingMode_Gzip}}) {
    ASSERT_EQ(open(ZellRecordingMode_Write | gzip), eZellResult_Success);
    // The frames have one, two and no hands in turn, so the record size keeps changing.
    for (int64_t id = 1; id <= 100; ++id) ASSERT_EQ(write(Frame(id, id % 3)), eZellResult_Success);

    ASSERT_EQ(open(ZellRecordingMode_Read | gzip), eZellResult_Success);
    for (int64_t id = 1; id <= 100; ++id) {
      uint64_t size = 0;
      ASSERT_EQ(ZellRecordingReadSize(recording, &size), eZellResult_Success);
      ASSERT_EQ(size, 48 + 1084 * (id % 3));
      Frame read(0);
      // Neither asking for the size nor a buffer one byte too small may use up the frame; the read
      // after them must still get the same id.
      ASSERT_EQ(ZellRecordingRead(recording, &read.event, size - 1), eZellResult_BufferTooSmall);
      ASSERT_EQ(ZellRecordingRead(recording, &read.event, size), eZellResult_Success);
      ASSERT_EQ(int64_t{read.event.frame_id}, id);
      ASSERT_EQ(read.event.hand_count, id % 3);
      ASSERT_EQ(+read.event.hands, read.hands.data());
      // With fewer than two hands the second one keeps the zero it started with, which shows that
      // nothing was written past the end.
      ASSERT_EQ(read.hands[1].id, id % 3 == 2 ? 2u : 0u);
    }
    uint64_t size = 7;
    // The end of the file is reported like an error: the size is reset from 7 to 0 and the
    // recording closes itself. Later calls then find it closed and return a different result.
    EXPECT_EQ(ZellRecordingReadSize(recording, &size), eZellResult_InternalError);
    EXPECT_EQ(size, 0u);
    EXPECT_EQ(mode(), ZellRecordingMode_Closed);
    EXPECT_EQ(ZellRecordingReadSize(recording, &size), eZellResult_InvalidArgument);
  }
}

TEST_F(Recording, DoesOnlyWhatItWasOpenedFor) {
  EXPECT_EQ(open(0), eZellResult_InvalidArgument);
  EXPECT_EQ(open(ZellRecordingMode_Read), eZellResult_InternalError) << "there is no file yet";
  EXPECT_EQ(recording, nullptr);

  Frame frame(1);
  uint64_t size;
  ASSERT_EQ(open(ZellRecordingMode_Write), eZellResult_Success);
  EXPECT_EQ(ZellRecordingRead(recording, &frame.event, sizeof frame), eZellResult_InvalidArgument);
  EXPECT_EQ(ZellRecordingReadSize(recording, &size), eZellResult_InvalidArgument);
  ASSERT_EQ(open(ZellRecordingMode_Read), eZellResult_Success);
  EXPECT_EQ(write(frame), eZellResult_InvalidArgument);
}

TEST_F(Recording, WritesAMarkerTheMessageAndAZero) {
  ASSERT_EQ(open(ZellRecordingMode_Write), eZellResult_Success);
  uint64_t written = 0;
  ASSERT_EQ(write(Frame(5), &written), eZellResult_Success);
  // The file is complete only after closing, so this must come before the bytes are compared.
  ZellRecordingClose(&recording);
  recording = nullptr;
  // The suffix `s` is needed because the text contains zeros, at the first of which a plain
  // literal would end.
  const std::string message =
      "\x08\x00"
      "\x10\x00"
      "\x38\x05"
      "\x95\x02\x00\x00\x00\x00"
      "\xBD\x02\x00\x00\x00\x00"s;
  EXPECT_EQ(directory.read(path), "\x01" + message + "\0"s);
  // The message has 18 bytes and the file 20, but the count given back is 19.
  EXPECT_EQ(written, message.size() + 1);
}

TEST_F(Recording, ReadsRecordsWithALength) {
  // The first record begins with its length, four bytes, and the second with the marker 1 and ends
  // with a zero. Both kinds must be readable from one file.
  directory.write(path, "\x04\x08\x07\x38\x05\x01\x38\x06\0"s);
  ASSERT_EQ(open(ZellRecordingMode_Read), eZellResult_Success);
  for (const int64_t id : {5, 6}) {
    Frame read(0);
    ASSERT_EQ(ZellRecordingRead(recording, &read.event, sizeof read), eZellResult_Success);
    EXPECT_EQ(int64_t{read.event.frame_id}, id);
  }
}

TEST_F(Recording, ClosesAtDamagedData) {
  const std::string damaged[] = {"",
                                 "\0"s,                            // no marker
                                 "\x02\x38\x05\0"s,                // compressed, says the marker
                                 "\x01\x38"s,                      // cut off
                                 "\x01\x0C\0"s,                    // the end of a group
                                 "\x05\x38\x05"s,                  // cut off
                                 "\xFF\xFF\xFF\xFF\x0F\x38\x05"s,  // much too long
                                 std::string(20, '\xFF')};
  for (const std::string& bytes : damaged) {
    directory.write(path, bytes);
    // Opening does not look at the contents, so it succeeds even for an empty file, and the damage
    // shows at the first read.
    ASSERT_EQ(open(ZellRecordingMode_Read), eZellResult_Success);
    Frame read(0);
    EXPECT_EQ(ZellRecordingRead(recording, &read.event, sizeof read), eZellResult_InternalError);
    EXPECT_EQ(mode(), ZellRecordingMode_Closed);
  }
  ASSERT_EQ(open(ZellRecordingMode_Write), eZellResult_Success);
  write(Frame(1));
  // A plain recording is opened as a compressed one; here too only the first read fails.
  ASSERT_EQ(open(ZellRecordingMode_Read | ZellRecordingMode_Gzip), eZellResult_Success);
  uint64_t size;
  EXPECT_EQ(ZellRecordingReadSize(recording, &size), eZellResult_InternalError);
}

TEST_F(Recording, SaysWhenTheDiskIsFull) {
  for (const uint32_t gzip : {0, int{ZellRecordingMode_Gzip}}) {
    // On Linux this device can be opened, but each write to it fails for lack of space.
    ASSERT_EQ(ZellRecordingOpen(&recording, "/dev/full", ZellRecordingMode_Write | gzip), eZellResult_Success);
    EXPECT_EQ(write(Frame(1)), eZellResult_Success);  // still in memory
    // The frame was only held in memory, so closing is the first chance to report that it could
    // not be stored.
    EXPECT_EQ(ZellRecordingClose(&recording), eZellResult_InternalError);

    const uint32_t mode_bits = ZellRecordingMode_Write | ZellRecordingMode_FlushEachWrite | gzip;
    ASSERT_EQ(ZellRecordingOpen(&recording, "/dev/full", mode_bits), eZellResult_Success);
    // With a flush after each write the error shows at once and closes the recording, which leaves
    // nothing for the later close to fail at.
    EXPECT_EQ(write(Frame(1)), eZellResult_InternalError);
    EXPECT_EQ(mode(), ZellRecordingMode_Closed);
    EXPECT_EQ(ZellRecordingClose(&recording), eZellResult_Success);
    recording = nullptr;
  }
}

TEST(ProtobufMessageIO, PutsOneMessageIntoABuffer) {
  zell::Message::Ping message, read;
  message.set_client_time(7);
  // The filler shows that nothing is written behind the five bytes that are used.
  std::string buffer(8, '\xAA');
  // Seven bytes are refused although five would do, and the refusal is a 0. On success the result
  // is the size of the message, 2, without the three bytes in front of it.
  EXPECT_EQ(zell::WriteMessageToBuffer(buffer.data(), 7, message), 0);
  EXPECT_EQ(zell::WriteMessageToBuffer(buffer.data(), 8, message), 2);
  EXPECT_EQ(buffer, "\x73\x01\x02\x08\x07\xAA\xAA\xAA");
  EXPECT_EQ(zell::ReadMessageFromBuffer(buffer.data(), 8, read), 2);
  EXPECT_EQ(read.client_time(), 7);
  // Four bytes hold only half of the two-byte message, and two do not even hold what comes before
  // it.
  EXPECT_EQ(zell::ReadMessageFromBuffer(buffer.data(), 4, read), -1);
  EXPECT_EQ(zell::ReadMessageFromBuffer(buffer.data(), 2, read), -1);
  // The size is taken from the third byte and returned although no message follows.
  EXPECT_EQ(zell::ReadMessageFromBuffer("\x73\x01\x40", 3, read), 0x40);
}

TEST(ProtobufMessageIO, PutsOneMessageIntoAFile) {
  const TemporaryDirectory directory;
  const std::string path = (directory.path() / "message").string();
  zell::Message::Ping message, read;
  message.set_client_time(7);
  EXPECT_TRUE(zell::WriteMessageToFile(path, message, true));
  EXPECT_TRUE(zell::ReadMessageFromFile(path, read, true));
  EXPECT_EQ(read.client_time(), 7);
  // The file was written compressed, so the flag must be the same for reading.
  EXPECT_FALSE(zell::ReadMessageFromFile(path, read, false));
  EXPECT_FALSE(zell::WriteMessageToFile("/dev/full", message, false));
}

}  // namespace
