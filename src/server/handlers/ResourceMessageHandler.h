#pragma once

#include "server/handlers/RequestHandler.h"

namespace zell {

// Tells control clients where the server keeps its files.
class ResourceMessageHandler : public RequestHandler {
 public:
  ResourceMessageHandler();
};

}  // namespace zell
