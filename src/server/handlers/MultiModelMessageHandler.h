#pragma once

#include "server/core_layer/ICoreLayer.h"
#include "server/handlers/RequestHandler.h"

namespace kr {

// Chooses the model that runs on a device, or several side by side.
class MultiModelMessageHandler : public zell::RequestHandler {
 public:
  explicit MultiModelMessageHandler(zell::ICoreLayer* core);  // outlives the handler
};

}  // namespace kr
