// The trace of calls that the library's log shows at trace level.
#pragma once

#include <fmt/format.h>

#include <memory>
#include <type_traits>

#include "foundation/log/Logger.h"

namespace zell {

// A place in the source: as a default argument, that of the caller.
struct SourceLine {
  static constexpr SourceLine Here(const char* file = __builtin_FILE(), int line = __builtin_LINE()) {
    return {file, line};
  }
  const char* file;
  int line;
};

// Logs that a call begins, and how it ends: with a value, without one, at the end of the function or by an exception.
//
//   ApiCallTrace trace(__func__);
//   return trace.Return(work());
class ApiCallTrace {
 public:
  explicit ApiCallTrace(const char* function, const SourceLine& begin = SourceLine::Here());
  ~ApiCallTrace();
  ApiCallTrace(const ApiCallTrace&) = delete;
  ApiCallTrace& operator=(const ApiCallTrace&) = delete;

  template <typename Value>
  Value Return(Value value, const SourceLine& end = SourceLine::Here()) {
    if (logger_.should_log(kestrover::log::Level::trace)) {
      if constexpr (std::is_pointer_v<Value>) {
        log(end, fmt::format("return {}", fmt::ptr(value)));
      } else {
        log(end, fmt::format("return {}", value));
      }
    }
    armed_ = false;
    return value;
  }
  void Return(const SourceLine& end = SourceLine::Here()) { finish(end, "return"); }
  void DropThrough(const SourceLine& end = SourceLine::Here()) { finish(end, "drop through"); }

 private:
  void finish(const SourceLine& end, const char* how);
  void log(const SourceLine& location, std::string_view what) const;

  const char* const function_;
  const SourceLine begin_;
  kestrover::log::Logger& logger_;
  bool armed_ = true;  // until the end has been logged
};

}  // namespace zell
