#include "calibration/SerializedCalibration.h"

#include <cstring>
#include <iterator>
#include <numeric>

static uint32_t SumOfWords(const SerializedCalibration& block) {
  uint32_t words[offsetof(SerializedCalibration, checksum) / sizeof(uint32_t)];
  std::memcpy(words, &block, sizeof(words));
  return std::accumulate(std::begin(words), std::end(words), 0u);
}

SerializedCalibration CalibrationBlockInit() {
  SerializedCalibration block{};
  block.signature[0] = 'C';
  block.signature[1] = 'A';
  block.version = 2;
  return block;
}

void CalibrationBlockSeal(SerializedCalibration& block) {
  block.checksum = SumOfWords(block);
}

bool CalibrationBlockChecksumOk(const SerializedCalibration& block) {
  return block.checksum == SumOfWords(block);
}
