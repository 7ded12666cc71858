#pragma once

#include "server/core_layer/ICoreLayer.h"
#include "server/handlers/RequestHandler.h"

namespace zell {

// What a camera does while it streams, and where it is.
class CaptureSettingsMessageHandler : public RequestHandler {
 public:
  explicit CaptureSettingsMessageHandler(ICoreLayer* core);  // outlives the handler
};

}  // namespace zell
