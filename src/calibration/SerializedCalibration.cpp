/*
 * Creates, seals and checks the calibration block of stereo cameras, and describes its fields for
 * serialization. A block starts in CalibrationBlockInit, is filled in by the caller and is sealed
 * last, since any later change to the summed bytes makes the checksum stale.
 */
#include "calibration/SerializedCalibration.h"

#include <cstring>
#include <iterator>
#include <numeric>

#include "foundation/serialization/DescribeRecord.h"

using zell::field;

static uint32_t SumOfWords(const SerializedCalibration& block) {
  // Covers the 152 bytes before the checksum, 38 words, so sealing twice gives the same result.
  // The copy avoids reading the struct through a pointer of another type.
  uint32_t words[offsetof(SerializedCalibration, checksum) / sizeof(uint32_t)];
  std::memcpy(words, &block, sizeof(words));
  return std::accumulate(std::begin(words), std::end(words), 0u);
}

SerializedCalibration CalibrationBlockInit() {
  // The braces zero every field, including the checksum, so a fresh block fails the checksum test
  // until it is sealed.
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

const zell::descriptor& IntrinsicCalibration::GetDescriptor() {
  // Built once on first use and shared afterwards; the fields are listed in the order of the
  // struct, as in the other descriptors here.
  static const zell::descriptor fields{field(&IntrinsicCalibration::f), field(&IntrinsicCalibration::offset),
                                       field(&IntrinsicCalibration::tangential), field(&IntrinsicCalibration::radial)};
  return fields;
}

const zell::descriptor& ExtrinsicCalibration::GetDescriptor() {
  static const zell::descriptor fields{field(&ExtrinsicCalibration::f), field(&ExtrinsicCalibration::x0),
                                       field(&ExtrinsicCalibration::y0), field(&ExtrinsicCalibration::rotation)};
  return fields;
}

const zell::descriptor& CameraCalibration::GetDescriptor() {
  static const zell::descriptor fields{field(&CameraCalibration::intrinsics), field(&CameraCalibration::extrinsics)};
  return fields;
}

const zell::descriptor& SerializedCalibration::GetDescriptor() {
  using Block = SerializedCalibration;
  static const zell::descriptor fields{field(&Block::signature), field(&Block::version),  field(&Block::score),
                                       field(&Block::timestamp), field(&Block::baseline), field(&Block::q2init),
                                       field(&Block::cameras),   field(&Block::checksum)};
  return fields;
}
