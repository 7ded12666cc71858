#pragma once

#include <memory>

#include "server/handlers/RequestHandler.h"

namespace zell {

namespace fake {
class DeviceManager;
}

// Turns recordings into fake cameras and removes them again.
class FakeDeviceMessageHandler : public RequestHandler {
 public:
  // Without a manager, when the server runs without fake devices, both requests are refused.
  explicit FakeDeviceMessageHandler(std::shared_ptr<fake::DeviceManager> devices);

 private:
  JsonValue HandleAddDevice(const DiagnosticMessage& request);
  void HandleRemoveDevice(const DiagnosticMessage& request);
  void EnsureAvailable() const;

  std::shared_ptr<fake::DeviceManager> devices_;
};

}  // namespace zell
