#pragma once

#include <memory>

#include "server/control_server/MessageHandlers.h"

namespace zell {

namespace fake {
class DeviceManager;
}

// Turns recordings into fake cameras and removes them again.
class FakeDeviceMessageHandler : public IMessageHandler {
 public:
  // Without a manager, when the server runs without fake devices, both requests are refused.
  explicit FakeDeviceMessageHandler(std::shared_ptr<fake::DeviceManager> devices);
  std::optional<DiagnosticMessage> HandleMessage(const DiagnosticMessage& request) override;

 private:
  DiagnosticMessage HandleAddDevice(const DiagnosticMessage& request);
  DiagnosticMessage HandleRemoveDevice(const DiagnosticMessage& request);
  void EnsureAvailable() const;

  std::shared_ptr<fake::DeviceManager> devices_;
};

}  // namespace zell
