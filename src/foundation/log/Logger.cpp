#include "foundation/log/Logger.h"

#include <spdlog/logger.h>

#include <cstdlib>
#include <fstream>
#include <utility>

#include "foundation/log/Sinks.h"
#include "foundation/paths/Directories.h"
#include "foundation/threads/Mutex.h"

namespace kestrover::log {

namespace {

// A line prefix and a message of usual length need no heap.
using LineBuffer = fmt::basic_memory_buffer<char, 250>;

// Objects that threads may still use while the process exits are never destroyed.
zell::Mutex& init_mutex() {
  static auto& mutex = *new zell::Mutex;
  return mutex;
}

struct LogDirectory {
  zell::Mutex mutex;
  std::string path ZELL_GUARDED_BY(mutex);
};

LogDirectory& stored_log_directory() {
  static auto& directory = *new LogDirectory;
  return directory;
}

LoggerSettings read_settings(const std::string& name, Level level) {
  LoggerSettings settings;
  settings.level = level;
  auto config = zell::OpenServiceConfig();
  settings.read_config_file(config);
  settings.read_environment();
  if (name == "performance") settings.level = Level::off;
  return settings;
}

std::string_view base_name(std::string_view path) {
  return path.substr(path.rfind('/') + 1);
}

}  // namespace

Logger::Logger(std::string name, Level level) : name_(std::move(name)), settings_(read_settings(name_, level)) {}

Logger::~Logger() = default;

void Logger::init() {
  const zell::MutexLock lock(init_mutex());
  if (state_ != State::fresh) return;
  try {
    const auto sinks = make_sinks(name_, settings_);
    writer_ = std::make_shared<spdlog::logger>(name_, sinks.begin(), sinks.end());
    writer_->set_level(to_library_level(settings_.level));
    writer_->flush_on(spdlog::level::trace);
    if (!pattern_.empty()) writer_->set_pattern(pattern_);
    state_ = State::ready;
  } catch (const std::exception& error) {
    fmt::print(stderr, "Exception in log::init: {}\n", error.what());
    state_ = State::failed;
  }
}

void Logger::log(Level level, std::string_view message) {
  if (state_ == State::fresh && should_log(level)) init();
  if (state_ != State::ready) return;
  writer_->log(to_library_level(level), spdlog::string_view_t(message.data(), message.size()));
}

void Logger::log(Level level, const Statement& statement, std::string_view message) {
  LineBuffer line;
  if (verbose()) fmt::format_to(std::back_inserter(line), "{}::", base_name(statement.file));
  fmt::format_to(std::back_inserter(line), "{}()#{}:  {}", statement.function, statement.line, message);
  log(level, std::string_view(line.data(), line.size()));
}

#define ZELL_LOGGER(name)                                                                             \
  const std::shared_ptr<Logger>& name##_logger(Level level) {                                         \
    static const auto& logger = *new std::shared_ptr<Logger>(std::make_shared<Logger>(#name, level)); \
    return logger;                                                                                    \
  }
ZELL_LOGGER(zellc)
ZELL_LOGGER(server)
ZELL_LOGGER(performance)
ZELL_LOGGER(opencv)
ZELL_LOGGER(camuvc)
ZELL_LOGGER(user)
ZELL_LOGGER(stats)
ZELL_LOGGER(console)
#undef ZELL_LOGGER

bool verbose() {
  return std::getenv("LIBVESK_VERBOSE") != nullptr;
}

std::string log_directory() {
  if (const char* directory = std::getenv("LIBVESK_LOGDIR")) return directory;
  auto& stored = stored_log_directory();
  const zell::MutexLock lock(stored.mutex);
  return stored.path.empty() ? "." : stored.path;
}

std::string default_log_directory() {
  return zell::GetConfigDirectory() + "/Logs/";
}

bool is_service() {
  return zell::IsService().value_or(false);
}

void set_log_directory(const std::string& directory) {
  auto& stored = stored_log_directory();
  const zell::MutexLock lock(stored.mutex);
  stored.path = directory;
}

void set_pattern(Logger& logger, const std::string& pattern) {
  const zell::MutexLock lock(init_mutex());
  if (logger.writer_)
    logger.writer_->set_pattern(pattern);
  else
    logger.pattern_ = pattern;
}

void flush_on(std::string_view name, Level level) {
  const auto library_level = to_library_level(level);
  for_each_logger([&](const std::shared_ptr<Logger>& logger) {
    if (logger->name() == name && logger->state_ == Logger::State::ready) logger->writer_->flush_on(library_level);
  });
}

void flush_logger(const std::shared_ptr<Logger>& logger) {
  if (logger->state_ == Logger::State::ready) logger->writer_->flush();
}

void for_each_logger(const std::function<void(const std::shared_ptr<Logger>&)>& call) {
  for (const auto& logger : {console_logger(), stats_logger(), user_logger(), camuvc_logger(), opencv_logger(),
                             performance_logger(), server_logger(), zellc_logger()})
    call(logger);
}

void flush() {
  for_each_logger(flush_logger);
}

}  // namespace kestrover::log
