// The trace of calls that the library's log shows at trace level.
#pragma once

#include <fmt/format.h>

#include <memory>
#include <source_location>
#include <type_traits>

#include "foundation/log/Logger.h"

namespace zell {

// Logs that a call begins, and how it ends: with a value, without one, at the end of the function or by an exception.
//
//   ApiCallTrace trace(__func__);
//   return trace.Return(work());
class ApiCallTrace {
 public:
  using Location = std::source_location;

  explicit ApiCallTrace(const char* function, const Location& begin = Location::current());
  ~ApiCallTrace();
  ApiCallTrace(const ApiCallTrace&) = delete;
  ApiCallTrace& operator=(const ApiCallTrace&) = delete;

  template <typename Value>
  Value Return(Value value, const Location& end = Location::current()) {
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
  void Return(const Location& end = Location::current()) { finish(end, "return"); }
  void DropThrough(const Location& end = Location::current()) { finish(end, "drop through"); }

 private:
  void finish(const Location& end, const char* how);
  void log(const Location& location, std::string_view what) const;

  const char* const function_;
  const Location begin_;
  kestrover::log::Logger& logger_;
  bool armed_ = true;  // until the end has been logged
};

}  // namespace zell
