#include "zellctl/PlayOptions.h"

#include <fmt/format.h>

#include <filesystem>

#include "zellctl/Request.h"
#include "zellctl/WaitForEnter.h"

using zell::JsonValue;

namespace {

// The server answers when it has read and unpacked the whole recording.
constexpr std::chrono::minutes loading_time{5};

enum class Format { Unsupported, Bin, Bin2 };

Format format_of(const std::string& name) {
  const std::filesystem::path extension = std::filesystem::path(name).extension();
  if (extension == ".bin" || name.ends_with(".bin.bz2")) return Format::Bin;
  return extension == ".bin2" ? Format::Bin2 : Format::Unsupported;
}

std::string path_of(const std::string& name, const std::optional<std::string>& directory) {
  const auto start = directory && !directory->empty() ? *directory : std::filesystem::current_path().string();
  return (std::filesystem::absolute(start) / name).generic_string();
}

// Empty when the options name a recording that can be played.
const char* refusal(const PlayOptions& options, Format format) {
  if (format == Format::Unsupported) return "Error: supported formats are: .bin | .bin.bz2 | .bin2";
  if (format == Format::Bin2) return nullptr;
  if (!options.calibration_name) return "Error: --calibration argument must be supplied for .bin format recordings";
  if (!options.camera_type) return "Error: --camera_type argument must be supplied for .bin format recordings";
  return nullptr;
}

DiagnosticMessage request_to_add(const PlayOptions& options, Format format) {
  const std::string video = path_of(*options.video_name, options.file_path);
  JsonValue::Hash payload{{"video", video},     {"looping", !options.once_flag},           {"load_video", true},
                          {"location", "root"}, {"fps", options.fps_text.value_or("0.0")}, {"fast_playback", false}};
  fmt::print("Starting playback of {} video with name: {}\n", format == Format::Bin2 ? "bin2" : *options.camera_type,
             *options.video_name);
  fmt::print("Playback file path: {}\n", video);
  if (format == Format::Bin) {
    const std::string calibration = path_of(*options.calibration_name, options.file_path);
    fmt::print("Calibration file path: {}\n", calibration);
    payload.emplace("calibration", calibration);
    payload.emplace("camera_type", *options.camera_type);
  }
  DiagnosticMessage request("AddFakeDevice");
  request.SetPayload(std::move(payload));
  return request;
}

void StopPlayback(int32_t device_id) {
  SynchronousDiagnosticConnection server;
  fmt::print("Stopping playback for device {}\n", device_id);
  DiagnosticMessage request("RemoveFakeDevice");
  request.SetPayload(JsonValue::Hash{{"device_id", std::to_string(device_id)}});
  const DiagnosticMessage reply = Ask(server, request);
  fmt::print("Video playback device stopped.\n");
  if (!reply.HasError()) return;

  fmt::print("Error: {}", reply.GetError());
  JsonValue whole;
  JsonValue::Parse(reply.ToJson(), whole);
  fmt::print("{}", whole.ToString({.escape_slash = true, .indented = true}));
}

}  // namespace

void PlayOptions::Play() const {
  const Format format = format_of(*video_name);
  if (const char* text = refusal(*this, format)) {
    fmt::print("{}", text);
    return;
  }
  SynchronousDiagnosticConnection server;
  EndInputOnInterrupt();
  const DiagnosticMessage reply = Ask(server, request_to_add(*this, format), loading_time);
  if (reply.HasError()) {
    fmt::print("Error: {}\n", reply.GetError());
    return;
  }
  const int32_t device_id = reply.GetPayload().Get("device_id").AsInt32();
  fmt::print("Created video playback device with ID: {}\n", device_id);
  fmt::print("Playback started.\n");
  WaitForEnter("stop playback");
  StopPlayback(device_id);
}
