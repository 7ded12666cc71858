#include "server/handlers/RawCaptureSettingsMessageHandler.h"

#include <fmt/format.h>

#include <string_view>

#include "foundation/log/Logger.h"
#include "server/handlers/Nanoseconds.h"

namespace zell {
namespace {

constexpr const char* pulse_width_not_set =
    "Could not set LED pulse width - may have failed / may not be available for this device.";

bool begins_with(const std::string& text, const char* word) {
  return text.rfind(word, 0) == 0;
}

// The setters of times don't take a text in which their word comes again.
bool begins_only_with(const std::string& text, const char* word) {
  return text.rfind(word) == 0;
}

// What follows the word and, for a word without one, the sign behind it.
std::string argument_after(std::string_view word, const std::string& text) {
  const size_t begin = word.size() + (word.back() == ':' ? 0 : 1);
  return text.size() > begin ? text.substr(begin) : "";
}

uint32_t device_after(std::string_view word, const std::string& text) {
  return static_cast<uint32_t>(std::stoul(argument_after(word, text)));
}

JsonValue body_of(const std::string& text) {
  JsonValue body;
  JsonValue::Parse(text.substr(text.find('{')), body);
  return body;
}

uint32_t device_in(const JsonValue& body) {
  return body.Get("device_id", 0u);
}

}  // namespace

std::optional<std::string> RawCaptureSettingsMessageHandler::HandleMessage(const std::string& text) {
  ZELL_LOG(console, debug, "Settings handler received {}", text);
  if (auto reply = gain_command(text)) return reply;
  if (auto reply = exposure_command(text)) return reply;
  return pulse_width_command(text);
}

std::optional<std::string> RawCaptureSettingsMessageHandler::gain_command(const std::string& text) {
  if (begins_with(text, "GetGain:")) return get_gain(device_after("GetGain:", text));
  if (begins_with(text, "GetGain")) return get_gain(core_->getDefaultDeviceId());
  if (begins_with(text, "SetGain:{")) {
    const JsonValue body = body_of(text);
    return set_gain(device_in(body), body.Get("gain", 0.0));
  }
  if (!begins_with(text, "SetGain")) return std::nullopt;
  const Device device = core_->getDefaultDeviceId();
  return device ? set_gain(*device, std::stod(argument_after("SetGain", text))) : "Failed to set gain";
}

std::optional<std::string> RawCaptureSettingsMessageHandler::exposure_command(const std::string& text) {
  if (begins_with(text, "GetExposure:")) return get_exposure(device_after("GetExposure:", text));
  if (begins_with(text, "GetExposure")) return get_exposure(core_->getDefaultDeviceId());
  if (begins_only_with(text, "SetExposure:{")) {
    const JsonValue body = body_of(text);
    return set_exposure(device_in(body), body.Get("exposure", uint64_t{0}));
  }
  if (!begins_only_with(text, "SetExposure")) return std::nullopt;
  const Device device = core_->getDefaultDeviceId();
  if (!device) return "Failed to set exposure";
  try {
    return set_exposure(*device, std::stoull(argument_after("SetExposure", text)));
  } catch (const std::exception& error) {
    return fmt::format("Failed to set exposure: {}", error.what());
  }
}

std::optional<std::string> RawCaptureSettingsMessageHandler::pulse_width_command(const std::string& text) {
  if (begins_only_with(text, "SetPulseWidth:{")) {
    const JsonValue body = body_of(text);
    return set_pulse_width(device_in(body), body.Get("width", uint64_t{0}));
  }
  if (begins_with(text, "SetPulseWidth:")) {
    const Device device = core_->getDefaultDeviceId();
    return device ? set_pulse_width(*device, std::stoull(argument_after("SetPulseWidth:", text))) : pulse_width_not_set;
  }
  if (begins_with(text, "GetPulseWidth:")) return get_pulse_width(device_after("GetPulseWidth:", text));
  if (!begins_with(text, "GetPulseWidth")) return std::nullopt;
  const Device device = core_->getDefaultDeviceId();
  return device ? get_pulse_width(*device) : "Failed to get Pulse Width.";
}

std::string RawCaptureSettingsMessageHandler::get_gain(Device device) {
  const auto gain = device ? core_->getGain(*device) : std::nullopt;
  return gain ? fmt::format("Gain={}", *gain) : "Could not get gain.";
}

std::string RawCaptureSettingsMessageHandler::set_gain(uint32_t device, double gain) {
  return core_->setGain(device, gain) ? fmt::format("Gain set to {}", gain) : "Failed to set gain";
}

std::string RawCaptureSettingsMessageHandler::get_exposure(Device device) {
  const auto exposure = device ? core_->getExposure(*device) : std::nullopt;
  return exposure ? fmt::format("Exposure={}", *exposure) : "Could not get exposure";
}

std::string RawCaptureSettingsMessageHandler::set_exposure(uint32_t device, uint64_t nanoseconds) try {
  return core_->setExposure(device, Nanoseconds(nanoseconds), false) ? fmt::format("Exposure set to {} ns", nanoseconds)
                                                                     : "Failed to set exposure.";
} catch (const std::exception& error) {
  return fmt::format("Failed to set exposure: {}", error.what());
}

std::string RawCaptureSettingsMessageHandler::get_pulse_width(uint32_t device) {
  const auto width = core_->getPulseWidth(device);
  return width ? fmt::format("LedPulseWidth={}", *width)
               : "Could not get LED pulse width - - may have failed / may not be available for this device.";
}

std::string RawCaptureSettingsMessageHandler::set_pulse_width(uint32_t device, uint64_t nanoseconds) {
  return core_->setPulseWidth(device, Nanoseconds(nanoseconds))
             ? fmt::format("LED Pulse width set to {} ns", nanoseconds)
             : pulse_width_not_set;
}

}  // namespace zell
