// Records the frames of one camera device.
#pragma once

#include <cstdint>
#include <memory>
#include <stop_token>
#include <thread>
#include <vector>

#include "cameras/capture/CaptureDevice.h"
#include "foundation/events/EventQueue.h"
#include "tracking/runner/RecordingSettings.h"
#include "tracking/runner/VideoRecorder.h"

namespace zell {

// One recording, or a row of them when they repeat. A thread of its own closes the files, which may take seconds. The
// tracking runner makes one call at a time.
class Recorder {
 public:
  // Throws std::runtime_error when the first recording can't be made.
  Recorder(std::shared_ptr<const CaptureDevice> device, const RecordingSettings& settings);
  ~Recorder();
  Recorder(const Recorder&) = delete;
  Recorder& operator=(const Recorder&) = delete;

  // False when the recording has ended with this frame, by its length or an error.
  bool record_frame(const ImageFrame& frame);
  // Waits until all files are closed. Gives the recordings in the order in which they ended.
  std::vector<RecordingInfo> stop();

 private:
  std::unique_ptr<kr::VideoRecorder> start_recording() const;
  bool start_next_recording();
  void finish_recording();
  void close_recordings(const std::stop_token& stop);

  const std::shared_ptr<const CaptureDevice> device_;
  const RecordingSettings settings_;
  std::unique_ptr<kr::VideoRecorder> current_;  // null once the recording has ended
  uint64_t frame_count_ = 0;                    // of the current one
  EventQueue<kr::VideoRecorder> destruction_queue_{"destruction_queue"};
  std::vector<RecordingInfo> recordings_;  // the worker's until it has ended
  std::jthread worker_;                    // ends when the queue is empty after a stop request
};

}  // namespace zell
