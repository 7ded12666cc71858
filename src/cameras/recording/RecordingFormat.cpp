/*
 * Keeps the rules that both formats share and leaves the bytes to append_frame and complete. A
 * frame counts only once append_frame has returned; finish passes that count to complete and takes
 * back the number of frames that were kept.
 */
#include "cameras/recording/RecordingFormat.h"

#include <exception>
#include <iostream>
#include <utility>

#include "cameras/recording/BinRecordingFormat.h"
#include "cameras/recording/Mp4RecordingFormat.h"

namespace kr {

RecordingFormat::RecordingFormat(std::string path, const RecordingHeader& header)
    : path_(std::move(path)), header_(header) {}

void RecordingFormat::write_frame(const RecordingFrame& frame) {
  if (failed_ || finished_) return;
  const auto cameras = static_cast<uint64_t>(header_.num_cameras);
  const auto image = static_cast<uint64_t>(static_cast<int64_t>(header_.frame_height) * header_.frame_width);
  // Two cameras of 640 x 480 give an image of 307200 bytes, so the pixels must be 614400. The test
  // for 0 comes first because the others divide by it.
  if (image == 0 || frame.pixels.size() % image != 0 || frame.pixels.size() / image != cameras) {
    std::cerr << "Frame of " << frame.pixels.size() << " bytes does not fit the recording: " << path_ << std::endl;
    return;
  }
  // An exception from append_frame passes through with the flag still set, which is what makes
  // later calls return early.
  failed_ = true;  // until the frame is whole
  append_frame(frame);
  failed_ = false;
  ++frames_;
}

uint64_t RecordingFormat::finish() {
  if (std::exchange(finished_, true)) return frames_;
  try {
    // The count is 0 while complete runs, so if that throws, this call and later ones report no
    // frames.
    const uint64_t written = std::exchange(frames_, 0);
    frames_ = complete(written);
    if (frames_ < written)
      std::cerr << "No room for the last " << written - frames_ << " frames of: " << path_ << std::endl;
    else if (!failed_)
      std::cout << "Written recording to: " << path_ << std::endl;
  } catch (const std::exception& error) {
    std::cerr << "Cannot finish recording: " << error.what() << std::endl;
  }
  return frames_;
}

std::unique_ptr<RecordingFormat> MakeRecordingFormat(int format, const std::string& path, const RecordingHeader& header,
                                                     const std::string& calibration_path) {
  if (format == 0) return std::make_unique<BinRecordingFormat>(path, calibration_path, header);
  if (format == 1) return std::make_unique<Mp4RecordingFormat>(path, header);
  return nullptr;
}

}  // namespace kr
