#include "server/handlers/ResourceMessageHandler.h"

#include "foundation/config/ResourceManager.h"
#include "server/control_server/Replies.h"

namespace zell {

std::optional<DiagnosticMessage> ResourceMessageHandler::HandleMessage(const DiagnosticMessage& request) {
  if (request.GetType() != "GetResourceDirectory") return std::nullopt;
  IResourceManager* resources = GetResourceManager();
  return ReplyWithPayload(request,
                          JsonValue::Hash{{"resource_directory", resources->GetDirectory(ResourceLocation::System)},
                                          {"user_directory", resources->GetDirectory(ResourceLocation::User)}});
}

}  // namespace zell
