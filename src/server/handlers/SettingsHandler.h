#pragma once

#include "server/client_layer/IClientLayer.h"
#include "server/handlers/RequestHandler.h"

namespace zell {

// The devices and the settings that the client layer keeps.
class SettingsHandler : public RequestHandler {
 public:
  explicit SettingsHandler(IClientLayer* clients);  // outlives the handler
};

}  // namespace zell
