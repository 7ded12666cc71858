#include "foundation/log/Sinks.h"

#include <fmt/format.h>
#include <spdlog/sinks/daily_file_sink.h>
#include <spdlog/sinks/rotating_file_sink.h>
#include <spdlog/sinks/stdout_color_sinks.h>

#include <algorithm>
#include <filesystem>
#include <limits>
#include <map>
#include <stdexcept>

#include "foundation/log/Logger.h"
#include "foundation/threads/Mutex.h"

namespace kestrover::log {

namespace {

constexpr auto console_pattern = "[%T.%F] [%t] [%n] %v";

spdlog::sink_ptr make_console_sink(const std::string& pattern) {
  auto sink = std::make_shared<spdlog::sinks::stdout_color_sink_mt>();
  sink->set_pattern(pattern);
  return sink;
}

spdlog::sink_ptr open_file_sink(const std::string& path, const LoggerSettings& settings) {
  // The library would make a missing directory, and a mistyped setting would go unnoticed.
  const auto directory = std::filesystem::path(path).parent_path();
  if (!std::filesystem::is_directory(directory))
    throw std::runtime_error(fmt::format("there is no directory {}", directory.string()));

  if (settings.log_days == 0)
    return std::make_shared<spdlog::sinks::rotating_file_sink_mt>(path, settings.max_log_size, settings.max_log_files,
                                                                  settings.rotate_on_open);
  const auto days = std::min<uint64_t>(settings.log_days, std::numeric_limits<uint16_t>::max());
  return std::make_shared<spdlog::sinks::daily_file_sink_mt>(path, static_cast<int>(settings.log_days_rotation_hour), 0,
                                                             false, static_cast<uint16_t>(days));
}

// One sink for each path, shared by the loggers that write to it: two would rename the file under each other.
// Null when the file can't be opened.
spdlog::sink_ptr make_file_sink(const std::string& file_name, const LoggerSettings& settings) {
  static zell::Mutex mutex;
  static auto& sinks ZELL_GUARDED_BY(mutex) = *new std::map<std::string, spdlog::sink_ptr>;  // outlives every thread
  const std::string path = log_directory() + "/" + file_name;
  const zell::MutexLock lock(mutex);
  auto& sink = sinks[path];
  if (sink) return sink;
  try {
    sink = open_file_sink(path, settings);
  } catch (const std::exception& error) {
    fmt::print(stderr, "Exception occurred while creating file sink: {}\n", error.what());
  }
  return sink;
}

std::vector<spdlog::sink_ptr> make_client_library_sinks() {
  auto console = make_console_sink("[ZellC] [%^%l%$] %v");
  console->set_level(spdlog::level::warn);
  auto file = make_file_sink("zellc_log.txt", {});
  if (file) file->set_pattern("[%H:%M:%S:%e] [ZellC] [%^%l%$] %v");
  return {console, file};
}

}  // namespace

std::vector<spdlog::sink_ptr> make_sinks(const std::string& logger_name, const LoggerSettings& settings) {
  std::vector<spdlog::sink_ptr> sinks;
  if (logger_name == "console" || logger_name == "stats")
    sinks = {make_console_sink(console_pattern), make_file_sink("tracker_log.txt", settings)};
  else if (logger_name == "camuvc" || logger_name == "opencv")
    sinks = {make_file_sink("tracker_log.txt", settings)};
  else if (logger_name == "performance")
    sinks = {make_file_sink("performance_log.txt", {})};
  else if (logger_name == "user" || logger_name == "server")
    sinks = {make_console_sink(console_pattern)};
  else if (logger_name == "zellc")
    sinks = make_client_library_sinks();
  else
    throw std::logic_error("Undefined logger name to be initialized.");
  std::erase(sinks, nullptr);
  return sinks;
}

spdlog::level::level_enum to_library_level(Level level) {
  if (level < Level::trace || level > Level::off)
    throw std::logic_error("Cannot convert kestrover log level to spdlog level");
  return static_cast<spdlog::level::level_enum>(level);
}

Level from_library_level(spdlog::level::level_enum level) {
  if (level == spdlog::level::n_levels) throw std::logic_error("You should not pass n_levels to this function!");
  if (level < spdlog::level::trace || level > spdlog::level::off)
    throw std::logic_error("Cannot convert spdlog level to kestrover log level");
  return static_cast<Level>(level);
}

}  // namespace kestrover::log
