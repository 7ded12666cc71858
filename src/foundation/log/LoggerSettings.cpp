#include "foundation/log/LoggerSettings.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <istream>

#include "foundation/json/FromString.h"
#include "foundation/json/JsonValue.h"

namespace kestrover::log {

namespace {

// Changes the target when the variable exists. False ends the reading of the environment: the variable holds no number.
bool read_number(const char* variable, uint64_t& target) {
  const char* text = std::getenv(variable);
  if (!text) return true;
  const auto number = zell::find_leading_number(text);
  if (number) target = static_cast<uint64_t>(int64_t{*number});  // with its sign
  return number.has_value();
}

}  // namespace

Level LevelFromText(std::string_view text) {
  constexpr std::array<std::string_view, 7> names = {"trace", "debug", "info", "warning", "error", "critical", "off"};
  for (size_t level = 0; level < names.size(); ++level)
    if (text == names[level]) return static_cast<Level>(level);
  if (text == "warn") return Level::warning;
  if (text == "err") return Level::error;
  return Level::off;
}

void LoggerSettings::read_config_file(std::istream& file) {
  zell::JsonValue config;
  zell::JsonValue::Read(file, config);

  if (const auto* value = config.Find("log_level")) level = LevelFromText(value->AsString());
  if (const auto* value = config.Find("log_days")) log_days = std::min(value->AsUInt64(), max_log_days);
  if (log_days != 0) {
    const auto* hour = config.Find("log_days_rotation_hour");
    if (hour && hour->AsUInt64() <= 23) log_days_rotation_hour = hour->AsUInt64();
    return;  // the other settings are those of files that rotate by size
  }
  if (const auto* value = config.Find("max_log_size")) max_log_size = value->AsUInt64();
  if (const auto* value = config.Find("max_log_files")) max_log_files = value->AsUInt64();
  if (const auto* value = config.Find("rotate_on_open")) rotate_on_open = value->AsBool();
}

void LoggerSettings::read_environment() {
  if (const char* text = std::getenv("LIBVESK_LOG_LEVEL")) level = LevelFromText(text);

  const bool days_given = std::getenv("LIBVESK_LOG_DAYS") != nullptr;
  if (!read_number("LIBVESK_LOG_DAYS", log_days)) return;
  if (days_given && log_days != 0) {
    uint64_t hour = log_days_rotation_hour;
    if (read_number("LIBVESK_LOG_DAYS_ROTATION_HOUR", hour) && hour <= 23) log_days_rotation_hour = hour;
    return;
  }

  if (!read_number("LIBVESK_MAX_LOG_SIZE", max_log_size)) return;
  if (!read_number("LIBVESK_MAX_LOG_FILES", max_log_files)) return;
  if (std::getenv("LIBVESK_MAX_LOG_FILES") && max_log_files != 0) log_days = 0;

  const char* rotate = std::getenv("LIBVESK_ROTATE_LOGS_ON_OPEN");
  if (rotate && std::string_view(rotate) == "true") rotate_on_open = true;
  if (rotate && std::string_view(rotate) == "false") rotate_on_open = false;
}

}  // namespace kestrover::log
