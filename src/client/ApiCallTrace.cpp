/*
 * Logs one line when the object is made and one when the call ends, formatting them only if trace
 * level is on. An object still armed in its destructor logs "exception" with the line where the
 * call began.
 */
#include "client/ApiCallTrace.h"

#include <filesystem>

namespace zell {

using kestrover::log::Level;

ApiCallTrace::ApiCallTrace(const char* function, const SourceLine& begin)
    : function_(function), begin_(begin), logger_(*kestrover::log::zellc_logger()) {
  if (logger_.should_log(Level::trace)) log(begin_, "...");
}

ApiCallTrace::~ApiCallTrace() {
  if (armed_) finish(begin_, "exception");
}

void ApiCallTrace::finish(const SourceLine& end, const char* how) {
  armed_ = false;
  if (logger_.should_log(Level::trace)) log(end, how);
}

void ApiCallTrace::log(const SourceLine& location, std::string_view what) const {
  // Gives "42: f() return", or "file,42: f() return" when the log is verbose.
  std::string line = fmt::format("{}: {}() {}", location.line, function_, what);
  if (kestrover::log::verbose()) {
    line = std::filesystem::path(location.file).stem().string() + "," + line;
  }
  logger_.log(Level::trace, line);
}

}  // namespace zell
