#include "zellctl/ThresholdOptions.h"

#include <fmt/format.h>

#include <stdexcept>

#include "zellctl/DeviceSerials.h"

void RunThreshold(const ThresholdOptions& options) {
  SynchronousDiagnosticConnection server;
  const DeviceSerialMap devices = QueryDeviceSerials(server);
  if (devices.empty()) throw std::runtime_error("Cannot set thresholds, no devices connected to the service.");
  for (const auto& [id, serial_number] : devices) {
    const auto reply = TryAsk(
        server,
        fmt::format(
            R"({{"type": "SetClassifierThresholds", "payload": {{ "device_id": {}, "acquire_confidence": {}, "release_confidence": {} }} }})",
            id, options.acquire, options.release));
    if (reply && reply->HasError()) fmt::print("Error: {}\n", reply->GetError());
  }
}
