#pragma once

#include "server/core_layer/ICoreLayer.h"
#include "server/handlers/RequestHandler.h"

namespace zell {

// Tells which model runs on a device.
class ModelInfoMessageHandler : public RequestHandler {
 public:
  explicit ModelInfoMessageHandler(ICoreLayer* core);  // outlives the handler
};

}  // namespace zell
