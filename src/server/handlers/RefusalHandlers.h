// Requests that belong to the product's development and are refused by the server that ships.
#pragma once

#include "server/control_server/MessageHandlers.h"

namespace zell {

class ConfidenceValuesMessageHandler : public IMessageHandler {
 public:
  std::optional<DiagnosticMessage> HandleMessage(const DiagnosticMessage& request) override;
};

class InitKillThresholdMessageHandler : public IMessageHandler {
 public:
  std::optional<DiagnosticMessage> HandleMessage(const DiagnosticMessage& request) override;
};

}  // namespace zell
