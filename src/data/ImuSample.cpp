/*
 * Applies the chosen sensor's column-by-column 3x4 transform to a point: row 0 takes elements 0, 3
 * and 6, plus offset 9.
 */
#include "data/ImuSample.h"

namespace zell {

ZellVector TransformPoint3x4(const ImuCalibration& calibration, ImuSensor sensor, const ZellVector& point) {
  const float* m = sensor == ImuSensor::Accelerometer ? calibration.accel : calibration.gyro;
  const auto row = [&](int i) { return point.x * m[i] + point.y * m[3 + i] + point.z * m[6 + i] + m[9 + i]; };
  return {row(0), row(1), row(2)};
}

}  // namespace zell
