// Writes .bin recordings: an IDX file of raw camera images, with the calibration in a file of its own.
#pragma once

#include <string>

#include "cameras/recording/OutputFile.h"
#include "cameras/recording/RecordingFormat.h"

namespace kr {

// The header stays zero until the recording is finished.
class BinRecordingFormat final : public RecordingFormat {
 public:
  BinRecordingFormat(const std::string& path, const std::string& calibration_path, const RecordingHeader& header);
  ~BinRecordingFormat() override { finish(); }

 private:
  void append_frame(const RecordingFrame& frame) override;
  uint64_t complete(uint64_t frames) override;

  OutputFile file_;
};

}  // namespace kr
