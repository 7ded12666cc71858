// Finds printed markers in the images of one camera and tells their poses.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "data/FiducialData.h"
#include "tracking/fiducial/EventIn.h"

namespace kr::fiducial {

class TrackerImpl;

// Works on a thread of its own, which also calls back: with all markers of a frame, and not at all for a frame without
// any. Destroy the tracker on another thread. It needs cameras with a KbRad4 calibration and ignores all others.
class Tracker {
 public:
  using Callback = std::function<void(std::vector<Data>)>;

  // Reads the settings file. Throws std::exception when a setting is missing or wrong.
  Tracker(int32_t device_id, Callback callback);
  ~Tracker();

  int32_t device_id() const;
  // False for up to half a second after it was made. The end of the tracker would wait for that.
  bool is_ready() const;
  void set_camera_index(uint8_t index);  // of the camera that takes the images; holds from the next one on
  void post(std::shared_ptr<EventIn> event);

 private:
  std::unique_ptr<TrackerImpl> impl_;  // keeps the marker library out of this header
};

}  // namespace kr::fiducial
