#pragma once

#include <cstdint>
#include <optional>
#include <string>

// The record subcommand: starts a recording on the server and stops it, or stores what later recordings fall back on.
struct RecordOptions {
  std::string device_id_text;
  std::optional<std::string> recording_name;
  std::optional<uint32_t> frame_limit;
  bool pause_tracking_flag = false;
  bool stop_flag = false;
  bool repeat_flag = false;
  bool save_settings_flag = false;
};

void RunRecord(const RecordOptions& options);
