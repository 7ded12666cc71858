// The calibration block of a device and its text form.
#include <cstring>
#include <sstream>

#include "Examples.h"
#include "calibration/CalibrationText.h"
#include "foundation/serialization/DescribeRecord.h"
#include "foundation/serialization/IArchiveZellSerial.h"
#include "foundation/serialization/OArchiveZellSerial.h"
#include "foundation/streams/StreamAdapters.h"

TEST(CalibrationBlock, ChecksumCoversEveryByteBeforeIt) {
  const SerializedCalibration block = ExampleBlock();
  EXPECT_TRUE(CalibrationBlockChecksumOk(block));
  // XOR with a nonzero mask is certain to change the byte, so each round damages exactly one
  // place, and a failure prints its offset.
  for (size_t i = 0; i < offsetof(SerializedCalibration, checksum); ++i) {
    SerializedCalibration damaged = block;
    reinterpret_cast<unsigned char*>(&damaged)[i] ^= 0x10;
    EXPECT_FALSE(CalibrationBlockChecksumOk(damaged)) << i;
  }
  SerializedCalibration empty = CalibrationBlockInit();
  // Sealing an untouched block gives the word that the bytes 43 41 02 00 form in little-endian
  // order.
  CalibrationBlockSeal(empty);
  EXPECT_EQ(empty.checksum, 0x00024143u);  // "CA", version 2
}

TEST(CalibrationData, ReadsBlockAndText) {
  SerializedCalibration block = ExampleBlock();
  block.score = 90;
  block.timestamp = 1'000'000'000;
  CalibrationBlockSeal(block);
  // One reader takes both forms, so the data itself has to tell it whether a raw block or text is
  // coming.
  const auto read = [](const std::string& data) {
    std::istringstream stream(data);
    return ReadCalibrationData(stream);
  };
  const SerializedCalibration from_block = read({reinterpret_cast<const char*>(&block), sizeof(block)});
  EXPECT_EQ(std::memcmp(&from_block, &block, sizeof(block)), 0);

  std::ostringstream text;
  WriteCalibrationText(block, text);
  EXPECT_THAT(text.str(), testing::HasSubstr("\"timestamp\": \"2001-09-09T01:46:40Z\""));
  // The comparison is byte for byte, so the text has to carry every float exactly and the checksum
  // has to come out the same.
  const SerializedCalibration from_text = read(text.str());
  EXPECT_EQ(std::memcmp(&from_text, &block, sizeof(block)), 0);

  std::string with_number = text.str();
  // The date with its two quotes is 22 characters long. A bare number counts nanoseconds: 10^18 of
  // them are the 10^9 seconds that the block stores.
  with_number.replace(with_number.find("\"2001-09-09T01:46:40Z\""), 22, "1000000000000000000");
  EXPECT_EQ(read(with_number).timestamp, 1'000'000'000u);

  // Empty input, an object without members, plain junk and a text cut short all end in the same
  // message, whichever form was tried.
  for (const std::string& data : {std::string(), std::string("{}"), std::string(200, 'x'), text.str().substr(0, 300)})
    EXPECT_EQ(ThrownText<std::runtime_error>([&] { read(data); }), "Failed to load calibration data") << data;
}

TEST(CalibrationBlock, TravelsInTheTaggedFormat) {
  SerializedCalibration block = ExampleBlock();
  // The result below starts out all zero, so with a zero checksum the comparison holds whether or
  // not the format carries that field.
  block.checksum = 0;
  std::ostringstream written;
  zell::OutputStreamAdapter target(written);
  zell::OArchiveZellSerial(target).write_root(zell::serializer_of<SerializedCalibration>(), &block);
  std::string bytes = written.str();

  // A key, the length 192, the signature as a sequence of two, version, score and timestamp, then 40.0.
  const std::string start("\x0A\xC0\x01\x02\0\0\0\x43\x41\x02\0\0\0\0\x20\x42", 16);
  EXPECT_EQ(bytes.size(), 3 + 192u);
  EXPECT_EQ(bytes.substr(0, start.size()), start);

  const auto read = [](const std::string& data) {
    std::istringstream source(data);
    SerializedCalibration result{};
    zell::IArchiveZellSerial(source).deserialize_into(zell::serializer_of<SerializedCalibration>(), &result, nullptr);
    return result;
  };
  const SerializedCalibration result = read(bytes);
  EXPECT_EQ(std::memcmp(&result, &block, sizeof(block)), 0);

  // The sum, 53, is the offset of the length in front of the radial coefficients. The assertion
  // makes sure that a 6 really stands there before it is overwritten; if the layout changes, it
  // fails here and not in a misleading way further down.
  constexpr size_t radial_count = 3 + 17 + 5 + 4 + 12 + 12;
  ASSERT_EQ(bytes[radial_count], 6);
  // The array in the record has a fixed size, so a sequence of any other length must be refused
  // and not read in part.
  bytes[radial_count] = 5;
  EXPECT_EQ(ThrownText<std::runtime_error>([&] { read(bytes); }),
            "Incorrect deserialization attempt into a non-fixed-size space");
}
