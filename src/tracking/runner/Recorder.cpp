/*
 * Writes frames to the current video file and hands each finished file to a worker thread, so that
 * the caller of record_frame doesn't wait for it to close. The worker collects what became of each
 * recording, and stop joins it before reading that list, which therefore needs no lock. A stop
 * request ends the worker only once the queue has run empty.
 */
#include "tracking/runner/Recorder.h"

#include <fmt/chrono.h>

#include <chrono>
#include <exception>
#include <filesystem>
#include <string>
#include <utility>

#include "foundation/log/Logger.h"
#include "foundation/paths/Directories.h"
#include "foundation/threads/Mutex.h"

namespace zell {
namespace {

namespace fs = std::filesystem;

// Held from the choice of a name until its file is there, so that two recordings never get the same.
Mutex naming_mutex;

// "dir/take.bin" becomes "dir/20240131120000_take.bin", and from the second such file on "..._take_2.bin".
fs::path stamp(const fs::path& name, const std::string& time, int number) {
  const std::string suffix = number > 1 ? fmt::format("_{}", number) : "";
  return name.parent_path() / fmt::format("{}_{}{}{}", time, name.stem().string(), suffix, name.extension().string());
}

struct RecordingFiles {
  fs::path recording, calibration;
};

// A time stamp keeps the names apart that the settings don't give, and all names when the recording repeats.
RecordingFiles choose_files(const RecordingSettings& settings) {
  const fs::path directory = GetConfigDirectoryPath();
  // An absolute filename replaces the directory here, as the path operator defines it.
  const fs::path name = directory / settings.recording_filename.value_or("recording." + settings.format);
  const bool stamps_recording = settings.repeat_recording || !settings.recording_filename;
  const std::string time = fmt::format("{:%Y%m%d%H%M%S}", fmt::localtime(std::time(nullptr)));
  // Both names share the number, so stamped files of one recording can be told to belong together.
  // If either is taken, both move on to the next number.
  for (int number = 1;; ++number) {
    const fs::path recording = stamps_recording ? stamp(name, time, number) : name;
    const fs::path calibration = settings.calibration_filepath ? directory / *settings.calibration_filepath
                                                               : stamp(directory / "calibration.json", time, number);
    // Names that the settings give and that get no stamp aren't checked, so with two of those the
    // first round returns.
    const bool taken =
        (stamps_recording && fs::exists(recording)) || (!settings.calibration_filepath && fs::exists(calibration));
    if (!taken) return {recording, calibration};
  }
}

}  // namespace

// The first file is opened before the worker starts, so a failure here leaves no thread behind.
Recorder::Recorder(std::shared_ptr<const CaptureDevice> device, const RecordingSettings& settings)
    : device_(std::move(device)),
      settings_(settings),
      current_(start_recording()),
      worker_([this](const std::stop_token& stop) { close_recordings(stop); }) {}

Recorder::~Recorder() {
  // Without a current recording, the destructor of worker_ does the joining. It runs first among
  // the members, while the queue and the list that the worker uses still exist.
  if (current_) stop();
}

std::unique_ptr<kr::VideoRecorder> Recorder::start_recording() const {
  const MutexLock lock(naming_mutex);
  const auto [recording, calibration] = choose_files(settings_);
  auto recorder = std::make_unique<kr::VideoRecorder>(device_, settings_.format, recording, calibration);
  if (settings_.num_frames)
    ZELL_LOG(console, info, "Start recording. {} frames requested", *settings_.num_frames);
  else
    ZELL_LOG(console, info, "Start recording");
  return recorder;
}

bool Recorder::record_frame(const ImageFrame& frame) {
  if (!current_) return false;
  const bool written = current_->write_frame(frame);
  // With num_frames at 3, the first two frames count to 1 and 2 and return here; the third makes 3
  // < 3 false and ends the file.
  if (written && (!settings_.num_frames || ++frame_count_ < *settings_.num_frames)) return true;
  finish_recording();
  // A failed write ends the whole row, even when recordings repeat.
  if (written && settings_.repeat_recording && start_next_recording()) return true;
  worker_.request_stop();
  return false;
}

bool Recorder::start_next_recording() {
  try {
    current_ = start_recording();
    frame_count_ = 0;
    return true;
  } catch (const std::exception& error) {
    ZELL_LOG(console, error, "Could not repeat the recording: {}", error.what());
    return false;
  }
}

void Recorder::finish_recording() {
  // The move leaves current_ null, which marks the recording as ended for record_frame, stop and
  // the destructor.
  destruction_queue_.push(std::move(current_));
}

std::vector<RecordingInfo> Recorder::stop() {
  ZELL_LOG(console, info, "Stop recording");
  if (current_) finish_recording();
  worker_.request_stop();
  // A second call finds the thread joined and returns the same list.
  if (worker_.joinable()) worker_.join();
  return recordings_;
}

void Recorder::close_recordings(const std::stop_token& stop) {
  while (true) {
    // Read before the pop: were it read afterwards, a recording pushed between an empty pop and
    // the stop request would be left unclosed.
    const bool nothing_follows = stop.stop_requested();
    const auto recording = destruction_queue_.pop(std::chrono::milliseconds(nothing_follows ? 0 : 50));
    if (recording)
      recordings_.push_back(recording->finish());
    else if (nothing_follows)
      return;
  }
}

}  // namespace zell
