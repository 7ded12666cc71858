#pragma once

#include "server/control_server/MessageHandlers.h"
#include "server/core_layer/ICoreLayer.h"

namespace zell {

// Gain, exposure and LED pulse width as text commands. "GetGain:2" names its device, "SetGain:{...}" does so in JSON,
// "GetGain" and "SetGain=1.5" mean the first device.
class RawCaptureSettingsMessageHandler : public IRawMessageHandler {
 public:
  explicit RawCaptureSettingsMessageHandler(ICoreLayer* core) : core_(core) {}
  std::optional<std::string> HandleMessage(const std::string& text) override;

 private:
  using Device = std::optional<uint32_t>;

  std::optional<std::string> gain_command(const std::string& text);
  std::optional<std::string> exposure_command(const std::string& text);
  std::optional<std::string> pulse_width_command(const std::string& text);

  std::string get_gain(Device device);
  std::string set_gain(uint32_t device, double gain);
  std::string get_exposure(Device device);
  std::string set_exposure(uint32_t device, uint64_t nanoseconds);
  std::string get_pulse_width(uint32_t device);
  std::string set_pulse_width(uint32_t device, uint64_t nanoseconds);

  ICoreLayer* core_;  // outlives the handler
};

}  // namespace zell
