// Replies to control requests.
#pragma once

#include <string>
#include <utility>

#include "wire/control/DiagnosticMessage.h"

namespace zell {

// A reply starts as a copy of its request.
inline DiagnosticMessage ReplyWithPayload(DiagnosticMessage request, JsonValue payload) {
  request.SetPayload(std::move(payload));
  return request;
}

inline DiagnosticMessage ReplyWithError(DiagnosticMessage request, std::string error) {
  request.SetError(std::move(error));
  return request;
}

}  // namespace zell
