#pragma once

#include "server/handlers/RequestHandler.h"

namespace zell {

// How tracking is getting on, over all devices together.
class TrackingRunnerMessageHandler : public RequestHandler {
 public:
  TrackingRunnerMessageHandler();
};

}  // namespace zell
