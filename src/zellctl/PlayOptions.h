#pragma once

#include <optional>
#include <string>

// The play subcommand: the server replays a recording as a camera until Enter is pressed.
struct PlayOptions {
  std::optional<std::string> file_path;  // the directory; the working directory when absent
  std::optional<std::string> video_name;
  std::optional<std::string> calibration_name;  // raw recordings only, like camera_type
  std::optional<std::string> camera_type;
  std::optional<std::string> fps_text;
  bool once_flag = false;

  void Play() const;
};
