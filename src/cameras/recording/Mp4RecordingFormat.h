// Writes .bin2 recordings: an MP4 file of JPEG frames, with the metadata and the calibration beside them as CBOR maps.
#pragma once

#include <string>

#include "cameras/recording/GrayJpeg.h"
#include "cameras/recording/Mp4Writer.h"
#include "cameras/recording/RecordingFormat.h"

namespace kr {

class Mp4RecordingFormat final : public RecordingFormat {
 public:
  Mp4RecordingFormat(const std::string& path, const RecordingHeader& header);
  ~Mp4RecordingFormat() override { finish(); }

 private:
  void append_frame(const RecordingFrame& frame) override;
  uint64_t complete(uint64_t frames) override;

  Mp4Writer file_;
  GrayJpegEncoder encoder_;
  size_t images_, frame_metadata_, header_metadata_;  // track numbers
};

}  // namespace kr
