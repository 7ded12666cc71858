// The calibration with which a device tracks.
#pragma once

#include "server/core_layer/ICoreLayer.h"
#include "server/handlers/RequestHandler.h"

namespace zell {

class CalibrationSettingsMessageHandler : public RequestHandler {
 public:
  explicit CalibrationSettingsMessageHandler(ICoreLayer* core);  // outlives the handler
};

// The first device's, for a text that begins with "GetCalibration".
class RawCalibrationSettingsMessageHandler : public IRawMessageHandler {
 public:
  explicit RawCalibrationSettingsMessageHandler(ICoreLayer* core) : core_(core) {}
  std::optional<std::string> HandleMessage(const std::string& text) override;

 private:
  ICoreLayer* core_;  // outlives the handler
};

}  // namespace zell
