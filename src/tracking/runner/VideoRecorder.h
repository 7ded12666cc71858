// One recording in progress.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>

#include "cameras/capture/CaptureDevice.h"
#include "cameras/recording/FrameRecorder.h"
#include "foundation/events/Event.h"
#include "tracking/runner/RecordingSettings.h"

namespace kr {

// An event, so that whoever is done with it can hand it to the thread that closes the files.
class VideoRecorder final : public zell::Event {
 public:
  // The format "bin" holds raw images and has a calibration file; any other is MP4. Throws std::runtime_error when the
  // files can't be made.
  VideoRecorder(std::shared_ptr<const zell::CaptureDevice> device, const std::string& format,
                std::filesystem::path path, std::filesystem::path calibration_path);

  // Returns before the frame is written. False when the recording has ended by an error.
  bool write_frame(const zell::ImageFrame& frame);
  // Closes the files, which may take seconds.
  zell::RecordingInfo finish();

 private:
  void open_files();
  bool fit_header(const zell::ImageFrame& frame);

  const std::shared_ptr<const zell::CaptureDevice> device_;
  const int format_;
  const std::filesystem::path path_, calibration_path_;
  RecordingHeader header_;
  std::unique_ptr<IFrameRecorder> writer_;  // null only after it could not be made anew
  uint64_t frame_count_ = 0;                // handed to the writer
};

}  // namespace kr
