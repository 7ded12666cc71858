// The named loggers of all three programs. Every log line goes through ZELL_LOG.
#pragma once

#include <fmt/format.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "foundation/log/Level.h"
#include "foundation/log/LoggerSettings.h"

namespace spdlog {
class logger;
}

namespace kestrover::log {

// Where a log statement stands in the source.
struct Statement {
  const char* file;
  const char* function;
  int line;
};

// A logger reads its level and file settings once, when it is made; its sinks are made with the first message that
// passes the level. Loggers live until the process ends, since other threads may log during exit. Any thread may log.
class Logger {
 public:
  Logger(std::string name, Level level);
  ~Logger();
  Logger(const Logger&) = delete;
  Logger& operator=(const Logger&) = delete;

  const std::string& name() const { return name_; }
  const LoggerSettings& settings() const { return settings_; }
  bool should_log(Level level) const { return level != Level::off && level >= settings_.level; }

  void log(Level level, std::string_view message);
  // Writes the message behind the prefix of function and line; also the source file when LIBVESK_VERBOSE is set.
  void log(Level level, const Statement& statement, std::string_view message);

 private:
  friend void set_pattern(Logger& logger, const std::string& pattern);
  friend void flush_on(std::string_view name, Level level);
  friend void flush_logger(const std::shared_ptr<Logger>& logger);
  enum class State : int32_t { fresh, ready, failed };

  void init();

  const std::string name_;
  const LoggerSettings settings_;
  std::string pattern_;                     // guarded by the initialisation lock
  std::shared_ptr<spdlog::logger> writer_;  // set before the state becomes `ready`, never changed after
  std::atomic<State> state_{State::fresh};  // leaves `fresh` once, under the initialisation lock
};

const std::shared_ptr<Logger>& zellc_logger(Level level = Level::info);
const std::shared_ptr<Logger>& server_logger(Level level = Level::info);
const std::shared_ptr<Logger>& performance_logger(Level level = Level::info);  // always off
const std::shared_ptr<Logger>& opencv_logger(Level level = Level::info);
const std::shared_ptr<Logger>& camuvc_logger(Level level = Level::info);
const std::shared_ptr<Logger>& user_logger(Level level = Level::info);
const std::shared_ptr<Logger>& stats_logger(Level level = Level::info);
const std::shared_ptr<Logger>& console_logger(Level level = Level::info);

// Whether LIBVESK_VERBOSE is set, to whatever value.
bool verbose();

// Log files go to LIBVESK_LOGDIR, else to the directory set here, else to the working directory.
std::string log_directory();
void set_log_directory(const std::string& directory);
// Where log files of a service belong; nothing uses it unless it is set.
std::string default_log_directory();
bool is_service();

// Changes the line pattern. Loggers that write to one file share its pattern.
void set_pattern(Logger& logger, const std::string& pattern);
// From this level on the logger flushes after each message. Does nothing before the logger's first message.
void flush_on(std::string_view name, Level level);
void flush_logger(const std::shared_ptr<Logger>& logger);
void for_each_logger(const std::function<void(const std::shared_ptr<Logger>&)>& call);
void flush();

}  // namespace kestrover::log

// ZELL_LOG(console, info, "Finished after {} turns", turns): the arguments are evaluated and formatted only when the
// logger writes the level.
#define ZELL_LOG(logger, level, ...)                                                                               \
  do {                                                                                                             \
    const auto& zell_logger_ = ::kestrover::log::logger##_logger();                                                \
    if (zell_logger_->should_log(::kestrover::log::Level::level))                                                  \
      zell_logger_->log(::kestrover::log::Level::level, ::kestrover::log::Statement{__FILE__, __func__, __LINE__}, \
                        ::fmt::format(__VA_ARGS__));                                                               \
  } while (false)
