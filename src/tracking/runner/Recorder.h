// Records the frames of one camera device.
#pragma once

#include <memory>
#include <vector>

#include "cameras/capture/CaptureDevice.h"
#include "tracking/runner/RecordingSettings.h"

namespace zell {

// One recording, or a row of them when they repeat. A thread of its own closes the files, which may take seconds. The
// tracking runner makes one call at a time.
class Recorder {
 public:
  // Throws std::runtime_error when the first recording can't be made.
  Recorder(std::shared_ptr<CaptureDevice> device, const RecordingSettings& settings);
  ~Recorder();
  Recorder(const Recorder&) = delete;
  Recorder& operator=(const Recorder&) = delete;

  // False when the recording has ended with this frame, by its length or an error.
  bool record_frame(const ImageFrame& frame);
  // Waits until all files are closed. Gives the recordings in the order in which they ended.
  std::vector<RecordingInfo> stop();
};

}  // namespace zell
