/*
 * Writes the log entry for an exception caught around an exported function, and skips the
 * formatting when errors aren't logged.
 */
#include "client/exports/ApiCall.h"

namespace zell {

void LogInternalError(const char* function, const std::exception& error, const SourceLine& where) {
  using kestrover::log::Level;
  const auto& logger = kestrover::log::zellc_logger();
  if (!logger->should_log(Level::error)) return;
  logger->log(Level::error, {where.file, function, where.line},
              fmt::format("Internal error, exception: {}", error.what()));
}

}  // namespace zell
