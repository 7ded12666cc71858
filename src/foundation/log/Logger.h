// The named loggers of all three programs. Every log line goes through ZELL_LOG.
#pragma once

#include <fmt/format.h>

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

namespace kestrover::log {

enum class Level : int32_t { trace, debug, info, warning, error, critical, off, n_levels };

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
  bool should_log(Level level) const { return level != Level::off && level >= level_; }

  void log(Level level, std::string_view message);
  // Writes the message behind the prefix of function and line; also the source file when LIBVESK_VERBOSE is set.
  void log(Level level, const Statement& statement, std::string_view message);

 private:
  std::string name_;
  Level level_;
};

const std::shared_ptr<Logger>& zellc_logger(Level level = Level::info);
const std::shared_ptr<Logger>& server_logger(Level level = Level::info);
const std::shared_ptr<Logger>& performance_logger(Level level = Level::info);
const std::shared_ptr<Logger>& opencv_logger(Level level = Level::info);
const std::shared_ptr<Logger>& camuvc_logger(Level level = Level::info);
const std::shared_ptr<Logger>& user_logger(Level level = Level::info);
const std::shared_ptr<Logger>& stats_logger(Level level = Level::info);
const std::shared_ptr<Logger>& console_logger(Level level = Level::info);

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
