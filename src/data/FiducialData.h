// One printed marker as a camera sees it.
#pragma once

#include <cstdint>

#include "data/HandRecords.h"

namespace kr::fiducial {

// The pose is that of the marker's centre: x' = -x, y' = z and z' = y of camera 0's frame.
struct Data {
  int32_t id = 0;
  int64_t timestamp = 0;  // of the frame, microseconds since the epoch
  double error = 0;       // of the pose estimate
  ZellQuaternion rotation{0, 0, 0, 1};
  ZellVector position{};  // millimetres

  // The same sighting, whenever it was.
  friend bool operator==(const Data& a, const Data& b) {
    return a.id == b.id && a.error == b.error && a.rotation == b.rotation && a.position == b.position;
  }
};

}  // namespace kr::fiducial
