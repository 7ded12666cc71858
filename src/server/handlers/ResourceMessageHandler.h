#pragma once

#include "server/control_server/MessageHandlers.h"

namespace zell {

// Tells control clients where the server keeps its files.
class ResourceMessageHandler : public IMessageHandler {
 public:
  std::optional<DiagnosticMessage> HandleMessage(const DiagnosticMessage& request) override;
};

}  // namespace zell
