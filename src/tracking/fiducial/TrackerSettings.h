// How markers are looked for, from "fiducial_tracker" in the server's settings file.
#pragma once

#include <cstdint>
#include <string>
#include <unordered_map>

namespace kr::fiducial {

struct TrackerSettings {
  std::string family = "TagStandard41h12";
  int32_t frequency = 1;                                   // every how many frames; 0: never
  double size = 0;                                         // of a marker's side, metres
  std::unordered_map<uint32_t, float> tag_size_overrides;  // the same by marker id

  // Of the detector, which gets them within its limits.
  float decimate = 2;
  float sigma = 0;
  double sharpening = 0.25;
  int32_t threads = 1;

  float error_filtering_depth = 0.5f;  // 0 to 1: how sure a sighting must be; 0 takes all
  bool full_res_fiducials = false;     // the images are twice as large as the calibration says

  // Where to look, in parts of the image's width and height.
  bool roi_optimisation = false;  // around a marker once it was found
  float roi_scale = 0.2f;
  bool default_roi_enabled = true;  // in the middle while none is found
  float default_roi_scale = 0.75f;
};

// Throws std::exception when the file lacks what is needed.
TrackerSettings ReadTrackerSettings();

}  // namespace kr::fiducial
