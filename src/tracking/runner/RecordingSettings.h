// What is asked of a recording, and what became of it.
#pragma once

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>

namespace zell {

// Relative names start at the directory of the settings files.
struct RecordingSettings {
  std::string format;  // "bin" for raw images, anything else for an MP4 file
  // Gets a time stamp when recordings repeat. Absent: made from the time and the format.
  std::optional<std::string> recording_filename = {};
  std::optional<std::string> calibration_filepath = {};
  std::optional<uint64_t> num_frames = {};  // per recording; absent: until somebody stops it
  bool repeat_recording = false;            // start the next one after num_frames
};

// One finished recording.
struct RecordingInfo {
  uint64_t frames = 0;  // whole ones in the file
  std::filesystem::path path;
};

}  // namespace zell
