// Reading and writing a device's calibration block as a file: the block itself, or its text form for people.
#pragma once

#include <iosfwd>

#include "calibration/SerializedCalibration.h"

// Takes a stream that begins with either form and can go back to its start; throws "Failed to load calibration data"
// for anything else. The checksum of a binary block is not checked; a block read from text gets a valid one.
SerializedCalibration ReadCalibrationData(std::istream& stream);

void WriteCalibrationText(const SerializedCalibration& calibration, std::ostream& stream);
