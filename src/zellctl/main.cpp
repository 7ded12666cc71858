// The command line of the control tool.
#include <fmt/format.h>

#include <CLI/CLI.hpp>
#include <tuple>

#include "zellctl/ConfigOptions.h"
#include "zellctl/ListDevices.h"
#include "zellctl/PlayOptions.h"
#include "zellctl/RecordOptions.h"
#include "zellctl/Request.h"
#include "zellctl/ThresholdOptions.h"

namespace {

constexpr const char* tool_version = "1.0.0";

bool server_answers() try {
  SynchronousDiagnosticConnection server;
  return true;
} catch (...) {
  return false;
}

void check_connection() {
  if (!server_answers())
    fmt::print("Warning: Unable to connect to Kestrover Tracking Service, some features have been disabled.\n");
}

void add_devices(CLI::App& application) {
  application.add_subcommand("devices", "Query camera information for diagnostic purposes.")->callback(ListDevices);
}

CLI::App* add_setting(CLI::App& config, ConfigOptions& options, ConfigOptions::Action action, const char* name,
                      const char* description) {
  CLI::App* setting = config.add_subcommand(name, description);
  setting->callback([&options, action] { options.action = action; });
  return setting;
}

void add_device_choice(CLI::App& command, ConfigOptions& options) {
  command.add_option("--device", options.device_serial,
                     "Specify the serial number of a device to set a config value for,\n"
                     "in the case where multiple devices are connected to the service.\nCase sensitive.");
}

void add_config(CLI::App& application, ConfigOptions& options) {
  CLI::App* config = application.add_subcommand(
      "config",
      "Get/Set specific config options.\nPassing no value gets the current value used by the tracking service.");
  config->callback([config, &options] {
    if (options.action == ConfigOptions::None) fmt::print("{}", config->help());
    RunConfigAction(options);
  });
  config->require_subcommand(0, 1);  // of several only the last would be done
  add_device_choice(*config, options);

  CLI::App* orientation =
      add_setting(*config, options, ConfigOptions::Orientation, "orientation",
                  "Specifies whether the camera is mounted as 'normal' or 'inverted' \n(rotated 180 degrees).");
  add_device_choice(*orientation, options);
  orientation->add_option(
      "orientation", options.orientation_value,
      "Passing no value lists camera orientations for all connected devices.\n"
      "Possible settable values are: [normal, inverted].\n"
      "If multiple devices are connected, you should specify which device to change using --device");

  add_setting(*config, options, ConfigOptions::ImagesStreaming, "images-streaming",
              "Specifies whether images will be streamed to ZellC clients \nirrespective of whether the client.\n"
              "This is a service specific setting, passing --device will have no effect.")
      ->add_option("images-streaming", options.streaming_value, "Possible values are: [on, off]");
  add_setting(*config, options, ConfigOptions::Tracking, "tracking",
              "Pause or resume the tracking service. \n"
              "This is a service specific setting, passing --device will have no effect.")
      ->add_option("tracking", options.tracking_value, "Possible values are: [pause, resume]");

  CLI::App* masking =
      add_setting(*config, options, ConfigOptions::ImageMasking, "image-masking",
                  "Mask out sections of the input images to the tracking service, \n"
                  "helpful to get rid of problematic areas that may cause issues with \ntracking quality.");
  add_device_choice(*masking, options);
  masking
      ->add_option("image-masking", options.mask_values,
                   "Passing no value lists masking for all connected devices.\n"
                   "Values must be given as a space separated list for lower upper left right fractional values, "
                   "followed optionally by the mask colour (0-255).\nExample input: 0.1 0.1 0.0 0.0 100\n"
                   "Results in a 0.1 mask on lower and upper but no mask for left and right.\n"
                   "If multiple devices are connected, you should specify which device to change using --device")
      ->expected(0, 5);
}

void add_record(CLI::App& application, RecordOptions& options) {
  CLI::App* record = application.add_subcommand(
      "record",
      "Create recordings from Kestrover cameras\nNote: a client such as the Kestrover Control Panel needs to be\n"
      "connected to the server for images to be recorded.");
  record->ignore_case()->callback([&options] { RunRecord(options); });
  record->add_option("--device", options.device_id_text, "Device id of device as reported by 'devices' subcommand")
      ->required()
      ->ignore_case();
  record
      ->add_option("--name", options.recording_name,
                   "Name of new recording\nUse a '.bin' extension for bin recording or '.bin2' for bin2")
      ->ignore_case();
  record->add_option("--num_frames", options.frame_limit, "The number of frames to record")->ignore_case();
  record
      ->add_flag("--pause-tracking", options.pause_tracking_flag,
                 "Pause tracking while recording\nReduces system load on resource constrained systems")
      ->ignore_case();
  record->add_flag("--stop", options.stop_flag, "Stop recording")->ignore_case();
  record
      ->add_flag("--repeat", options.repeat_flag,
                 "Record to consecutive files each containing the number of frames provided")
      ->ignore_case();
  record
      ->add_flag("--save-settings", options.save_settings_flag,
                 "Instead of starting a recording, set recording config options that will be recalled when a "
                 "`StartRecording` message is sent without required arguments")
      ->ignore_case();
}

void add_play(CLI::App& application, PlayOptions& options) {
  CLI::App* play = application.add_subcommand(
      "play",
      "Play an Kestrover camera recording\nThe recording will play back through the server via 'virtual camera'\n"
      "Note: a client such as the Kestrover Control Panel needs to be\n"
      "connected to the server for recording to be viewed.");
  play->callback([&options] { options.Play(); });
  play->add_option("--filepath", options.file_path, "Absolute filepath to file input location")->ignore_case();
  play->add_option("--name", options.video_name, "Name of recording")->required()->ignore_case();
  play->add_option("--calibration", options.calibration_name,
                   "Name of calibration for .bin recordings\n"
                   "Note: this file should be in the same directory as the recording")
      ->ignore_case();
  play->add_option("--camera_type", options.camera_type,
                   "Recorded camera type for .bin recordings\nPossible values are: [QTC, VRO350, QTC2]")
      ->ignore_case();
  play->add_option("--fps", options.fps_text, "Framerate of recording (if different from the default)")->ignore_case();
  play->add_flag("--once", options.once_flag, "Video should only play once")->ignore_case();
}

void add_threshold(CLI::App& application, ThresholdOptions& options) {
  CLI::App* threshold = application.add_subcommand(
      "threshold", "Tune the acquire confidence and release confidence thresholds for the loaded model");
  threshold->callback([&options] { RunThreshold(options); });
  threshold
      ->add_option_function<std::pair<float, float>>(
          "--set", [&options](const auto& values) { std::tie(options.acquire, options.release) = values; },
          "Set the acquire confidence/release confidence threshold pair. The first value is acquire "
          "confidence and the second is release confidence")
      ->type_name("ACQUIRE RELEASE")
      ->required()
      ->check(CLI::Range(0.0, 1.0));
}

int run(int argument_count, char** arguments) {
  ConfigOptions config;
  RecordOptions record;
  PlayOptions play;
  ThresholdOptions threshold;
  CLI::App application(fmt::format("Kestrover tracking control utility, version {}", tool_version));
  add_devices(application);
  add_config(application, config);
  add_record(application, record);
  add_play(application, play);
  add_threshold(application, threshold);
  try {
    application.parse(argument_count, arguments);
  } catch (const CLI::ParseError& error) {
    return application.exit(error);
  }
  if (application.get_subcommands().empty()) fmt::print("{}\n", application.help());
  return 0;
}

bool all_was_written() {
  return std::fflush(stdout) == 0 && !std::ferror(stdout);
}

}  // namespace

int main(int argument_count, char** arguments) {
  try {
    check_connection();
    const int status = run(argument_count, arguments);
    return all_was_written() ? status : 1;
  } catch (const std::exception& error) {
    // In a form that does not throw when the output is lost.
    std::fputs(fmt::format("Error occurred: {}\nExiting.\n", error.what()).c_str(), stdout);
    return 1;
  }
}
