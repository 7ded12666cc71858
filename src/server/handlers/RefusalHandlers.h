// Requests that belong to the product's development and are refused by the server that ships.
#pragma once

#include "server/handlers/RequestHandler.h"

namespace zell {

class ConfidenceValuesMessageHandler : public RequestHandler {
 public:
  ConfidenceValuesMessageHandler();
};

class InitKillThresholdMessageHandler : public RequestHandler {
 public:
  InitKillThresholdMessageHandler();
};

}  // namespace zell
