#include "server/handlers/RequestHandler.h"

#include "foundation/log/Logger.h"

namespace zell {

std::optional<DiagnosticMessage> RequestHandler::HandleMessage(const DiagnosticMessage& request) {
  if (name_) ZELL_LOG(console, debug, "{} received {}", name_, request.ToJson());
  const auto answer = answers_.find(request.GetType());
  if (answer == answers_.end()) return std::nullopt;
  try {
    return answer->second(request);
  } catch (const Refusal& refusal) {
    return ReplyWithError(request, refusal.what());
  }
}

}  // namespace zell
