// Writes camera frames to a recording on a thread of its own, so that files and compression never delay the tracking.
#pragma once

#include <cstdint>
#include <deque>
#include <memory>
#include <string>
#include <thread>

#include "cameras/recording/RecordingFormat.h"
#include "cameras/recording/RecordingFrame.h"
#include "foundation/threads/Mutex.h"

namespace kr {

class IFrameRecorder {
 public:
  // From any thread; returns at once. False when the recording has ended, by an error, `finish` or too many frames that
  // wait to be written.
  virtual bool push_frame(RecordingFrame&& frame) = 0;
  virtual ~IFrameRecorder() = default;  // finishes the recording when nobody did
  // Writes what is queued, for 5 seconds at most, closes the file and gives the number of whole frames in it. Only the
  // recorder's owner calls it; later frames are dropped.
  virtual uint64_t finish() = 0;
};

class FrameRecorder final : public IFrameRecorder {
 public:
  // About ten seconds of the fastest camera, so that a disk may pause.
  static constexpr size_t kMostWaitingBytes = size_t{512} << 20;

  explicit FrameRecorder(std::unique_ptr<RecordingFormat>&& format, size_t most_waiting_bytes = kMostWaitingBytes);
  ~FrameRecorder() override;

  bool push_frame(RecordingFrame&& frame) override;
  uint64_t finish() override;

 private:
  void write_frames();
  bool write(const RecordingFrame& frame);

  const size_t most_waiting_bytes_;
  std::unique_ptr<RecordingFormat> format_;  // used by the writer until it has ended, then by the owner
  zell::Mutex mutex_;
  zell::Condition changed_;  // signals every change of the two members below
  std::deque<RecordingFrame> queue_ ZELL_GUARDED_BY(mutex_);
  bool running_ ZELL_GUARDED_BY(mutex_) = true;  // cleared once, by the end of the recording or an error
  bool full_ ZELL_GUARDED_BY(mutex_) = false;    // set once: what waits is still written, but nothing may follow a gap
  std::jthread writer_;
};

// `format` is 0 for .bin, 1 for .bin2. Any other number gives no recorder and a message on the standard error stream.
// Throws when the files cannot be made.
std::unique_ptr<IFrameRecorder> MakeFrameRecorder(int format, const std::string& path, const RecordingHeader& header,
                                                  const std::string& calibration_path);

}  // namespace kr
