#include "server/handlers/RefusalHandlers.h"

#include "foundation/log/Logger.h"
#include "server/control_server/Replies.h"

namespace zell {
namespace {

std::optional<DiagnosticMessage> refuse(const DiagnosticMessage& request, const char* type) {
  ZELL_LOG(console, debug, "Settings handler received {}", request.ToJson());
  if (request.GetType() != type) return std::nullopt;
  return ReplyWithError(request, "Not implemented in production builds.");
}

}  // namespace

std::optional<DiagnosticMessage> ConfidenceValuesMessageHandler::HandleMessage(const DiagnosticMessage& request) {
  return refuse(request, "GetConfidenceValues");
}

std::optional<DiagnosticMessage> InitKillThresholdMessageHandler::HandleMessage(const DiagnosticMessage& request) {
  return refuse(request, "SetClassifierThresholds");
}

}  // namespace zell
