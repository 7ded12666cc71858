// The buffer in which an application gets a tracking frame: the header, then its hands.
#pragma once

#include <cstdint>

#include "client/ApiException.h"
#include "data/ZellRecords.h"

namespace zell {

constexpr uint64_t TrackingFrameSize(uint32_t hand_count) {
  return sizeof(ZellTrackingEvent) + uint64_t{hand_count} * sizeof(ZellHand);
}

// Sets the number of hands and where they go. Throws BufferTooSmall before anything is written.
inline void PrepareTrackingFrame(ZellTrackingEvent* buffer, uint64_t size, uint32_t hand_count) {
  if (size < TrackingFrameSize(hand_count)) throw api_exception(eZellResult_BufferTooSmall);
  buffer->hand_count = hand_count;
  buffer->hands = reinterpret_cast<ZellHand*>(buffer + 1);
}

}  // namespace zell
