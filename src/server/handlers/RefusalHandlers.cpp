#include "server/handlers/RefusalHandlers.h"

namespace zell {
namespace {

void refuse() {
  throw Refusal("Not implemented in production builds.");
}

}  // namespace

ConfidenceValuesMessageHandler::ConfidenceValuesMessageHandler() : RequestHandler("Settings handler") {
  on("GetConfidenceValues", refuse);
}

InitKillThresholdMessageHandler::InitKillThresholdMessageHandler() : RequestHandler("Settings handler") {
  on("SetClassifierThresholds", refuse);
}

}  // namespace zell
