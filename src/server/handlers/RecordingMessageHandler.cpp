#include "server/handlers/RecordingMessageHandler.h"

#include <filesystem>

namespace zell {
namespace {

constexpr const char* settings_key = "recording_settings";

JsonValue stored_settings(const Config& settings) {
  return settings.Get(settings_key, JsonValue(JsonValue::Hash()));
}

// Every request needs a device before anything else, also those that name another.
int32_t first_device(ICoreLayer& core) {
  return static_cast<int32_t>(ValueOrRefuse(core.getDefaultDeviceId(), "No devices available to record with"));
}

int32_t device_for(const JsonValue& payload, const Config& settings, int32_t first) {
  return payload.Get("device_id", stored_settings(settings).Get("device_id", first));
}

JsonValue is_recording(ICoreLayer& core, const Config& settings, const DiagnosticMessage& request) {
  const int32_t first = first_device(core);
  JsonValue payload = request.GetPayload();
  const bool recording = core.isRecording(device_for(payload, settings, first));
  if (payload.IsHash()) payload["recording"] = recording;
  return payload;
}

void start_recording(ICoreLayer& core, const Config& settings, const DiagnosticMessage& request) {
  const int32_t first = first_device(core);
  JsonValue merged = stored_settings(settings);
  const JsonValue arguments = request.GetOptionalPayload().value_or(JsonValue::Hash());
  for (const auto& [key, value] : arguments.GetHash()) merged[key] = value;
  RefuseUnless(merged.Find("format") != nullptr, "A format (bin|bin2) must be specified");
  const RecordingSettings recording{.format = merged.Get("format", std::string()),
                                    .recording_filename = GetOptional<std::string>(merged, "recording_filename"),
                                    .calibration_filepath = GetOptional<std::string>(merged, "calibration_filepath"),
                                    .num_frames = GetOptional<uint32_t>(merged, "num_frames"),
                                    .repeat_recording = merged.Get("repeat_recording", false)};
  core.startRecording(merged.Get("device_id", first), recording, merged.Get("pause_tracking", false));
}

JsonValue stop_recording(ICoreLayer& core, const Config& settings, const DiagnosticMessage& request) {
  const int32_t first = first_device(core);
  JsonValue payload = request.GetPayload();
  const std::vector<RecordingInfo> recordings = core.stopRecording(device_for(payload, settings, first));
  RefuseUnless(
      !recordings.empty(),
      "No recordings were made - please ensure you have at least one client streaming from the device you wish "
      "to record");
  if (!payload.IsHash()) return payload;

  payload["recording_path"] = std::filesystem::absolute(recordings.front().path).string();
  payload["num_recorded_frames"] = recordings.front().frames;
  JsonValue::Array list;
  for (const RecordingInfo& recording : recordings) {
    list.push_back(
        JsonValue::Hash{{"recording_path", recording.path.string()}, {"num_recorded_frames", recording.frames}});
  }
  payload["recordings"] = std::move(list);
  return payload;
}

}  // namespace

RecordingMessageHandler::RecordingMessageHandler(ICoreLayer* core, Config* settings) {
  on("IsRecording", [=](const DiagnosticMessage& request) { return is_recording(*core, *settings, request); });
  on("SetRecordingSettings", [=](const DiagnosticMessage& request) {
    first_device(*core);
    settings->Set(settings_key, request.GetPayload());
  });
  on("StartRecording", [=](const DiagnosticMessage& request) { start_recording(*core, *settings, request); });
  on("StopRecording", [=](const DiagnosticMessage& request) { return stop_recording(*core, *settings, request); });
}

}  // namespace zell
