// What the writers of both recording formats share.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "cameras/recording/RecordingFrame.h"

namespace kr {

// Writes one recording. The recorder's thread uses it alone. A recording that hits an error (a full disk) ends there:
// the file is closed behind its last whole frame and can be played.
class RecordingFormat {
 public:
  virtual ~RecordingFormat() = default;  // a format finishes the file in its own destructor
  RecordingFormat(const RecordingFormat&) = delete;
  RecordingFormat& operator=(const RecordingFormat&) = delete;

  // A frame whose pixels do not fit the header is reported and left out. An exception ends the recording: later
  // frames are ignored.
  void write_frame(const RecordingFrame& frame);

  // Completes and closes the file and gives the number of frames in it. Failures go to the standard error stream.
  uint64_t finish();

 protected:
  RecordingFormat(std::string path, const RecordingHeader& header);

  const std::string& path() const { return path_; }
  const RecordingHeader& header() const { return header_; }

  virtual void append_frame(const RecordingFrame& frame) = 0;
  // Makes a whole file of the first `frames` frames. A format that lacks the room may keep fewer; it gives the number.
  virtual uint64_t complete(uint64_t frames) = 0;

 private:
  std::string path_;
  RecordingHeader header_;
  uint64_t frames_ = 0;  // whole ones
  bool failed_ = false;
  bool finished_ = false;
};

// Format 0 is .bin, 1 is .bin2; empty for any other. Throws when the files cannot be made. Only .bin has a calibration
// file.
std::unique_ptr<RecordingFormat> MakeRecordingFormat(int format, const std::string& path, const RecordingHeader& header,
                                                     const std::string& calibration_path);

}  // namespace kr
