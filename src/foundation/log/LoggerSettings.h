// The level and file settings of one logger, from config.json and the environment.
#pragma once

#include <cstdint>
#include <iosfwd>
#include <string_view>

#include "foundation/log/Level.h"

namespace kestrover::log {

struct LoggerSettings {
  static constexpr uint64_t max_log_days = 30;  // bounds log_days from config.json only

  Level level = Level::info;
  uint64_t log_days = 0;                // above 0: one file a day, this many kept; 0: files rotate by size
  uint64_t log_days_rotation_hour = 2;  // local time, 0 to 23
  uint64_t max_log_size = 1'048'576;    // bytes
  uint64_t max_log_files = 3;
  bool rotate_on_open = false;

  // The content of config.json; without a JSON object nothing changes.
  void read_config_file(std::istream& file);
  // Wins over the file, so it is read after it.
  void read_environment();
};

// "warn" and "err" are read too; any text that names no level means off.
Level LevelFromText(std::string_view text);

}  // namespace kestrover::log
