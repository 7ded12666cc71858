// Where each named logger writes. Only this room's sources include it: it shows the logging library.
#pragma once

#include <spdlog/common.h>

#include <string>
#include <vector>

#include "foundation/log/LoggerSettings.h"

namespace kestrover::log {

// The sinks of the logger of that name. A file that can't be opened is reported on standard error and left out.
std::vector<spdlog::sink_ptr> make_sinks(const std::string& logger_name, const LoggerSettings& settings);

// Both numberings are the same; a value that is no level throws.
spdlog::level::level_enum to_library_level(Level level);
Level from_library_level(spdlog::level::level_enum level);

}  // namespace kestrover::log
