// The calibration block that stereo cameras store: 156 bytes, little-endian, laid out in memory as on the device.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zell {
class descriptor;
}

struct IntrinsicCalibration {
  float f;
  float offset[2];
  float tangential[2];
  float radial[6];

  static const zell::descriptor& GetDescriptor();
};

struct ExtrinsicCalibration {
  float f;
  float x0;
  float y0;
  float rotation[3];

  static const zell::descriptor& GetDescriptor();
};

struct CameraCalibration {
  IntrinsicCalibration intrinsics;
  ExtrinsicCalibration extrinsics;

  static const zell::descriptor& GetDescriptor();
};

struct SerializedCalibration {
  unsigned char signature[2];  // "CA"
  unsigned char version;
  unsigned char score;
  uint32_t timestamp;  // seconds since 1970
  float baseline;      // millimetres
  float q2init;
  CameraCalibration cameras[2];  // left, right
  uint32_t checksum;             // the wrapping sum of the 38 words before it

  static const zell::descriptor& GetDescriptor();
};

static_assert(sizeof(IntrinsicCalibration) == 44 && sizeof(ExtrinsicCalibration) == 24);
static_assert(sizeof(CameraCalibration) == 68 && offsetof(CameraCalibration, extrinsics) == 44);
static_assert(sizeof(SerializedCalibration) == 156 && offsetof(SerializedCalibration, baseline) == 8);
static_assert(offsetof(SerializedCalibration, cameras) == 16 && offsetof(SerializedCalibration, checksum) == 152);

// An empty block: signature "CA", version 2, everything else zero.
SerializedCalibration CalibrationBlockInit();

// Stores the checksum; to be called last.
void CalibrationBlockSeal(SerializedCalibration& block);

bool CalibrationBlockChecksumOk(const SerializedCalibration& block);
