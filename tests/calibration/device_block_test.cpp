// The calibration block of a device and its text form.
#include <cstring>
#include <sstream>

#include "Examples.h"
#include "calibration/CalibrationText.h"

TEST(CalibrationBlock, ChecksumCoversEveryByteBeforeIt) {
  const SerializedCalibration block = ExampleBlock();
  EXPECT_TRUE(CalibrationBlockChecksumOk(block));
  for (size_t i = 0; i < offsetof(SerializedCalibration, checksum); ++i) {
    SerializedCalibration damaged = block;
    reinterpret_cast<unsigned char*>(&damaged)[i] ^= 0x10;
    EXPECT_FALSE(CalibrationBlockChecksumOk(damaged)) << i;
  }
  SerializedCalibration empty = CalibrationBlockInit();
  CalibrationBlockSeal(empty);
  EXPECT_EQ(empty.checksum, 0x00024143u);  // "CA", version 2
}

TEST(CalibrationData, ReadsBlockAndText) {
  SerializedCalibration block = ExampleBlock();
  block.score = 90;
  block.timestamp = 1'000'000'000;
  CalibrationBlockSeal(block);
  const auto read = [](const std::string& data) {
    std::istringstream stream(data);
    return ReadCalibrationData(stream);
  };
  const SerializedCalibration from_block = read({reinterpret_cast<const char*>(&block), sizeof(block)});
  EXPECT_EQ(std::memcmp(&from_block, &block, sizeof(block)), 0);

  std::ostringstream text;
  WriteCalibrationText(block, text);
  EXPECT_THAT(text.str(), testing::HasSubstr("\"timestamp\": \"2001-09-09T01:46:40Z\""));
  const SerializedCalibration from_text = read(text.str());
  EXPECT_EQ(std::memcmp(&from_text, &block, sizeof(block)), 0);

  std::string with_number = text.str();
  with_number.replace(with_number.find("\"2001-09-09T01:46:40Z\""), 22, "1000000000000000000");
  EXPECT_EQ(read(with_number).timestamp, 1'000'000'000u);

  for (const std::string& data : {std::string(), std::string("{}"), std::string(200, 'x'), text.str().substr(0, 300)})
    EXPECT_EQ(ThrownText<std::runtime_error>([&] { read(data); }), "Failed to load calibration data") << data;
}
