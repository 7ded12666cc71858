#include "server/handlers/ResourceMessageHandler.h"

#include "foundation/config/ResourceManager.h"

namespace zell {

ResourceMessageHandler::ResourceMessageHandler() {
  on("GetResourceDirectory", [] {
    IResourceManager* resources = GetResourceManager();
    return JsonValue::Hash{{"resource_directory", resources->GetDirectory(ResourceLocation::System)},
                           {"user_directory", resources->GetDirectory(ResourceLocation::User)}};
  });
}

}  // namespace zell
