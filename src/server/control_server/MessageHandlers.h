#pragma once

#include <optional>
#include <string>

#include "wire/control/DiagnosticMessage.h"

// Answers some types of control requests. The control server offers each request to its handlers in their order of
// registration, on its own thread and one at a time; an exception becomes an error reply with the exception's text.
class IMessageHandler {
 public:
  virtual ~IMessageHandler() = default;
  virtual std::optional<DiagnosticMessage> HandleMessage(const DiagnosticMessage& request) = 0;  // empty: not mine
};

// The same for texts that are no JSON objects. The reply is sent as it is, also when it is empty.
class IRawMessageHandler {
 public:
  virtual ~IRawMessageHandler() = default;
  virtual std::optional<std::string> HandleMessage(const std::string& text) = 0;
};
