// The command line of the control tool.
#include <fmt/format.h>

#include <CLI/CLI.hpp>

#include "wire/control/SynchronousDiagnosticConnection.h"
#include "zellctl/PlayOptions.h"

namespace {

constexpr const char* tool_version = "1.0.0";

bool server_answers() try {
  kr::SynchronousDiagnosticConnection server;
  return true;
} catch (...) {
  return false;
}

void check_connection() {
  if (!server_answers())
    fmt::print("Warning: Unable to connect to Kestrover Tracking Service, some features have been disabled.\n");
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

int run(int argument_count, char** arguments) {
  PlayOptions play;
  CLI::App application(fmt::format("Kestrover tracking control utility, version {}", tool_version));
  add_play(application, play);
  try {
    application.parse(argument_count, arguments);
  } catch (const CLI::ParseError& error) {
    return application.exit(error);
  }
  if (application.get_subcommands().empty()) fmt::print("{}\n", application.help());
  return 0;
}

}  // namespace

int main(int argument_count, char** arguments) {
  try {
    check_connection();
    const int status = run(argument_count, arguments);
    return std::fflush(stdout) == 0 ? status : 1;
  } catch (const std::exception& error) {
    std::fputs(fmt::format("Error occurred: {}\nExiting.\n", error.what()).c_str(), stdout);
    return 1;
  }
}
