// The frame around exported functions that need no connection.
#pragma once

#include <exception>

#include "client/ApiCall.h"

namespace zell {

// The result of the work, or that of the exception it ends with. One without a result is logged.
template <typename Work>
eZellResult UntracedCall(const char* function, Work work) {
  return Unthrown(function, eZellResult_InternalError, [&]() -> eZellResult {
    try {
      return work();
    } catch (const api_exception& failure) {
      return failure.result();
    }
  });
}

}  // namespace zell
