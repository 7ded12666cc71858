// Turns the tracked hands of a frame into the record that leaves the tracker.
#pragma once

#include "data/FrameInfo.h"
#include "data/HandRecords.h"
#include "tracking/hand_tracker/ImageHandStateV5.h"

namespace zell {

kr::TrackingHands no_hands(const FrameInfo& info, float frame_rate);
// There must be room for it. The joint lists of the result stay as they are.
void add_hand(const ImageHandStateV5& state, kr::TrackingHands& result);

}  // namespace zell
