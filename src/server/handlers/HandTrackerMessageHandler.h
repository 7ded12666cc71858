#pragma once

#include "server/client_layer/IClientLayer.h"
#include "server/handlers/RequestHandler.h"

namespace zell {

// Times and switches of the hand tracker.
class HandTrackerMessageHandler : public RequestHandler {
 public:
  explicit HandTrackerMessageHandler(IClientLayer* clients);  // outlives the handler
};

}  // namespace zell
