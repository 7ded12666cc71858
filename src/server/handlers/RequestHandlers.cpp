#include "server/handlers/RequestHandlers.h"

#include "server/handlers/BroadcastServerSettingsMessageHandler.h"
#include "server/handlers/CalibrationSettingsMessageHandler.h"
#include "server/handlers/CaptureSettingsMessageHandler.h"
#include "server/handlers/DeviceMessageHandler.h"
#include "server/handlers/FakeDeviceMessageHandler.h"
#include "server/handlers/HandTrackerMessageHandler.h"
#include "server/handlers/HintsMessageHandler.h"
#include "server/handlers/ModelInfoMessageHandler.h"
#include "server/handlers/MultiModelMessageHandler.h"
#include "server/handlers/RawCaptureSettingsMessageHandler.h"
#include "server/handlers/RawSettingsHandler.h"
#include "server/handlers/RecordingMessageHandler.h"
#include "server/handlers/RefusalHandlers.h"
#include "server/handlers/ResourceMessageHandler.h"
#include "server/handlers/SettingsHandler.h"
#include "server/handlers/TrackingRunnerMessageHandler.h"

namespace zell {

void RegisterRequestHandlers(BroadcastServerHost& host, const ControlledParts& parts) {
  IClientLayer* clients = &parts.clients;
  ICoreLayer* core = &parts.core;
  const auto add = [&](auto handler) { host.RegisterMessageHandler(std::move(handler)); };
  const auto add_raw = [&](auto handler) { host.RegisterRawMessageHandler(std::move(handler)); };

  add(std::make_shared<BroadcastServerSettingsMessageHandler>(&host));
  add(std::make_shared<SettingsHandler>(clients));
  add_raw(std::make_shared<RawSettingsHandler>(clients));
  add(std::make_shared<CalibrationSettingsMessageHandler>(core));
  add(std::make_shared<ConfidenceValuesMessageHandler>());
  add_raw(std::make_shared<RawBroadcastServerSettingsMessageHandler>());
  add_raw(std::make_shared<RawCalibrationSettingsMessageHandler>(core));
  add(std::make_shared<CaptureSettingsMessageHandler>(core));
  add_raw(std::make_shared<RawCaptureSettingsMessageHandler>(core));
  add(std::make_shared<HandTrackerMessageHandler>(clients));
  add(std::make_shared<TrackingRunnerMessageHandler>());
  add(std::make_shared<FakeDeviceMessageHandler>(parts.fake_devices));
  add(std::make_shared<ResourceMessageHandler>());
  add(std::make_shared<InitKillThresholdMessageHandler>());
  add(std::make_shared<kr::MultiModelMessageHandler>(core));
  add(std::make_shared<RecordingMessageHandler>(core, &parts.settings));
  add(std::make_shared<ModelInfoMessageHandler>(core));
  add(std::make_shared<HintsMessageHandler>(core, &parts.devices));
  add(std::make_shared<DeviceMessageHandler>(&parts.devices));
}

}  // namespace zell
