// The frame around exported functions: checks the handle, traces the call and turns exceptions into results.
#pragma once

#include <exception>

#include "client/ApiCallTrace.h"
#include "client/ApiException.h"
#include "client/session/ZellConnection.h"

namespace zell {

// Logs "Internal error, exception: " with its text.
void LogInternalError(const char* function, const std::exception& error, const SourceLine& where = SourceLine::Here());

// Runs the body of an exported function without a tracer. An exception is logged and gives `failed`.
//
//   return Unthrown(__func__, int64_t{0}, [] { return ZellClockNow(); });
template <typename Result, typename Body>
Result Unthrown(const char* function, Result failed, Body body, const SourceLine& where = SourceLine::Here()) {
  try {
    return body();
  } catch (const std::exception& error) {
    LogInternalError(function, error, where);
    return failed;
  }
}
template <typename Body>
void Unthrown(const char* function, Body body, const SourceLine& where = SourceLine::Here()) {
  try {
    body();
  } catch (const std::exception& error) {
    LogInternalError(function, error, where);
  }
}

// The result of the work, or that of the exception it ends with; nothing is logged.
template <typename Work>
eZellResult Guarded(Work work) {
  try {
    return work();
  } catch (const api_exception& failure) {
    return failure.result();
  } catch (const std::exception&) {
    return eZellResult_InternalError;
  }
}

// A function without a tracer and without a connection. An exception gives its own result; one that has none is logged.
template <typename Work>
eZellResult UntracedCall(const char* function, Work work, const SourceLine& where = SourceLine::Here()) {
  return Unthrown(
      function, eZellResult_InternalError,
      [&]() -> eZellResult {
        try {
          return work();
        } catch (const api_exception& failure) {
          return failure.result();
        }
      },
      where);
}

// A traced function whose exceptions, also those with a result of their own, are logged and give
// eZellResult_InternalError. The work takes no argument.
template <typename Work>
eZellResult PlainCall(const char* function, Work work, const SourceLine& where = SourceLine::Here()) {
  const auto traced = [&]() -> eZellResult {
    ApiCallTrace trace(function, where);
    return trace.Return(eZellResult{work()}, where);
  };
  return Unthrown(function, eZellResult_InternalError, traced, where);
}

// The work with the connection, which lives until it returns. `arguments` says whether the function's other arguments
// will do; if not, or for a null handle, the result is eZellResult_InvalidArgument.
template <typename Work>
eZellResult WithConnection(ZellConnectionHandle handle, bool arguments, Work work) {
  if (!handle || !arguments) return eZellResult_InvalidArgument;
  const std::shared_ptr<ZellConnection> connection = handle->connection;
  return connection ? work(*connection) : eZellResult_NotConnected;
}

// A traced function of a connection.
//
//   eZellResult ZellGetConnectionInfo(ZellConnectionHandle handle, ZellConnectionInfo* info) {
//     return PlainCall(__func__, handle, info != nullptr, [&](zell::ZellConnection& connection) { ... });
//   }
template <typename Work>
eZellResult PlainCall(const char* function, ZellConnectionHandle handle, bool arguments, Work work,
                      const SourceLine& where = SourceLine::Here()) {
  const auto with_connection = [&] { return WithConnection(handle, arguments, work); };
  return PlainCall(function, with_connection, where);
}

// The same, but an exception gives its own result and nothing is logged.
template <typename Work>
eZellResult GuardedCall(const char* function, ZellConnectionHandle handle, bool arguments, Work work,
                        const SourceLine& where = SourceLine::Here()) {
  const auto guarded = [&](ZellConnection& connection) { return Guarded([&] { return work(connection); }); };
  return PlainCall(function, handle, arguments, guarded, where);
}

// A traced function that returns nothing.
template <typename Work>
void VoidCall(const char* function, Work work, const SourceLine& where = SourceLine::Here()) {
  const auto traced = [&] {
    ApiCallTrace trace(function, where);
    work();
    trace.Return(where);
  };
  Unthrown(function, traced, where);
}

// The same for a connection; without one it does nothing.
template <typename Work>
void VoidCall(const char* function, ZellConnectionHandle handle, Work work,
              const SourceLine& where = SourceLine::Here()) {
  const auto with_connection = [&] {
    const std::shared_ptr<ZellConnection> connection = handle ? handle->connection : nullptr;
    if (connection) work(*connection);
  };
  VoidCall(function, with_connection, where);
}

}  // namespace zell
