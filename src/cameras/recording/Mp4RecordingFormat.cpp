/*
 * Turns each frame into two samples, a CBOR map and a JPEG image, and closes the file with a
 * header sample and the index. The three tracks share one file, so their samples lie interleaved
 * in the order of writing.
 */
#include "cameras/recording/Mp4RecordingFormat.h"

#include <fmt/format.h>

#include <algorithm>
#include <iostream>
#include <stdexcept>
#include <system_error>

#include "cameras/recording/MetadataEncoding.h"

namespace kr {
namespace {

Mp4Writer open_recording(const std::string& path) try { return Mp4Writer(path); } catch (const std::system_error&) {
  throw std::runtime_error(fmt::format("Cannot open recording file: {}", path));
}

}  // namespace

// The tracks are added in the order of the members, after file_ exists. The encoder takes the
// images of all cameras as one: two of 640 x 480 make 640 x 960.
Mp4RecordingFormat::Mp4RecordingFormat(const std::string& path, const RecordingHeader& header)
    : RecordingFormat(path, header),
      file_(open_recording(path)),
      encoder_(static_cast<uint32_t>(header.frame_width),
               static_cast<uint32_t>(header.frame_height) * static_cast<uint32_t>(header.num_cameras)),
      images_(file_.add_jpeg_track(90, static_cast<uint32_t>(header.frame_width),
                                   static_cast<uint32_t>(header.frame_height))),
      frame_metadata_(file_.add_metadata_track(1000, "FRM")),
      header_metadata_(file_.add_metadata_track(1000, "HDR")) {}

void Mp4RecordingFormat::append_frame(const RecordingFrame& frame) {
  file_.write_sample(frame_metadata_, EncodeFrameMetadata(frame));
  file_.write_sample(images_, encoder_.encode(frame.pixels));
}

// On a full disk the last frames make room for the index, without which none could be played.
uint64_t Mp4RecordingFormat::complete(uint64_t frames) {
  for (uint64_t dropped = 1;; dropped *= 2) {
    // Also cuts off what a failed round wrote behind the frames, the index included.
    file_.keep_samples(header_metadata_, 0);
    file_.keep_samples(images_, frames);
    file_.keep_samples(frame_metadata_, frames);
    try {
      file_.write_sample(header_metadata_, EncodeRecordingHeader(header(), frames));
      file_.write_index();
      break;
    } catch (const std::system_error& error) {
      if (frames == 0) throw;
      std::cerr << "Cannot write recording: " << error.what() << std::endl;
      // The step doubles with each failure: 100 frames become 99, 97, 93, 85. At 0 frames a
      // further failure goes to the caller.
      frames -= std::min(frames, dropped);
    }
  }
  file_.close();
  return frames;
}

}  // namespace kr
