// One reading of a device's motion sensors, and the calibration that turns readings into the tracking frame.
#pragma once

#include <cstdint>

#include "data/ZellRecords.h"

namespace zell {

struct ImuSample {
  int64_t system_us = 0;  // system clock, microseconds since the epoch
  int64_t device_us = 0;  // the device's own clock
  float accel[3] = {};
  float gyro[3] = {};
  float temperature = 0;
};

// Two 3x4 transforms, each column by column with the offset as fourth column.
struct ImuCalibration {
  float accel[12] = {};
  float gyro[12] = {};
};

// Which sensor of an ImuCalibration.
enum class ImuSensor { Accelerometer, Gyroscope };

// The point under the sensor's transform, with its offset.
ZellVector TransformPoint3x4(const ImuCalibration& calibration, ImuSensor sensor, const ZellVector& point);

}  // namespace zell
