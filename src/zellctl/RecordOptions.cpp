#include "zellctl/RecordOptions.h"

#include <fmt/format.h>

#include <filesystem>
#include <stdexcept>

#include "foundation/json/JsonText.h"
#include "zellctl/Request.h"
#include "zellctl/WaitForEnter.h"

using zell::JsonValue;

namespace {

// The files of a recording, as the server is told.
struct Names {
  explicit Names(const std::filesystem::path& recording)
      : extension(recording.extension()),
        file(recording.generic_string()),
        calibration((recording.parent_path() / (recording.stem().string() + "_calibration.json")).generic_string()) {}

  bool is_supported() const { return extension == ".bin" || extension == ".bin2"; }
  void print_calibration() const {
    if (extension == ".bin") fmt::print("Calibration file path: {}\n", calibration);
  }

  std::string extension, file, calibration;
};

// The device stands in the text as it was typed, so it must be a whole JSON value and nothing besides.
std::string request(const char* type, const RecordOptions& options, const Names& names) {
  const std::string text = fmt::format(
      R"({{"type":"{}","payload":{{"device_id":{},"format":"{}","recording_filename":"{}","calibration_filepath":"{}",)"
      R"("pause_tracking":{}, "repeat_recording":{} {}}}}})",
      type, options.device_id_text, names.extension == ".bin2" ? "bin2" : "bin", zell::EscapeJson(names.file),
      zell::EscapeJson(names.calibration), options.pause_tracking_flag, options.repeat_flag,
      options.frame_limit ? fmt::format(R"(, "num_frames": {})", *options.frame_limit) : "");
  JsonValue device;
  std::string_view rest;
  if (!JsonValue::Parse(options.device_id_text, device, &rest) || rest.find_first_not_of(' ') != rest.npos)
    throw std::invalid_argument(fmt::format("Malformed request, invalid JSON: '{}'", text));
  return text;
}

void RecordSaveSettings(const RecordOptions& options) {
  const Names names(options.recording_name.value_or(""));
  if (!names.is_supported()) {
    fmt::print("Error: only bin or bin2 formats supported");
    return;
  }
  names.print_calibration();
  const std::string settings = request("SetRecordingSettings", options, names);
  SynchronousDiagnosticConnection server;
  Demand(server, settings);
  fmt::print("Settings saved successfully");
}

void RecordStop(const RecordOptions& options) {
  SynchronousDiagnosticConnection server;
  const DiagnosticMessage reply =
      Demand(server, fmt::format(R"({{"type":"StopRecording","payload":{{"device_id":"{}"}}}})",
                                 zell::EscapeJson(options.device_id_text)));
  fmt::print("Recordings:\n");
  const JsonValue payload = reply.GetPayload();
  const JsonValue* recordings = payload.Find("recordings");
  if (!recordings) return;
  for (const JsonValue& recording : recordings->GetArray()) {
    fmt::print("{{path: \"{}\", num_frames: {}}}\n", recording.Get("recording_path", std::string()),
               recording.Get("num_recorded_frames", uint64_t{0}));
  }
}

void RecordStart(const RecordOptions& options) {
  if (!options.recording_name) throw std::runtime_error("--name must be provided to start a recording");
  if (options.repeat_flag && !options.frame_limit)
    throw std::runtime_error("--num_frames must be provided to repeat a recording");
  const Names names(*options.recording_name);
  if (!names.is_supported()) throw std::runtime_error("Only bin or bin2 formats supported");

  fmt::print("Starting recording for device {} with name: {}\n", options.device_id_text, *options.recording_name);
  fmt::print("Record file name: {}\n", names.file);
  names.print_calibration();
  const std::string start = request("StartRecording", options, names);
  SynchronousDiagnosticConnection server;
  EndInputOnInterrupt();
  Demand(server, start);
  if (options.frame_limit && !options.repeat_flag) return;  // the server ends it

  WaitForEnter("stop recording");
  RecordStop(options);
}

}  // namespace

void RunRecord(const RecordOptions& options) {
  if (options.save_settings_flag) return RecordSaveSettings(options);
  if (options.stop_flag) return RecordStop(options);
  RecordStart(options);
}
