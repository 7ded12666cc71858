// The CBOR maps of .bin2 recordings.
#pragma once

#include <cstdint>
#include <vector>

#include "cameras/recording/RecordingFrame.h"

namespace kr {

std::vector<uint8_t> EncodeFrameMetadata(const RecordingFrame& frame);
std::vector<uint8_t> EncodeRecordingHeader(const RecordingHeader& header, uint64_t frames);

}  // namespace kr
