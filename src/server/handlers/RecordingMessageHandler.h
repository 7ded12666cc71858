#pragma once

#include "foundation/config/Config.h"
#include "server/core_layer/ICoreLayer.h"
#include "server/handlers/RequestHandler.h"

namespace zell {

// Records what a camera sees. What a request doesn't say comes from the stored recording settings.
class RecordingMessageHandler : public RequestHandler {
 public:
  RecordingMessageHandler(ICoreLayer* core, Config* settings);  // both outlive the handler
};

}  // namespace zell
