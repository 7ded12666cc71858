// Tracked hands at a moment between two frames, or a little after them.
#pragma once

#include "data/ZellRecords.h"

namespace zell {

// A factor of 0 stands for the earlier frame, 1 for the later one. The result has the hands of the later frame, each
// carried on from the earlier hand with the same id; `output.hands` has room for them. `statistics` points to those of
// the nearer frame.
void InterpolateTrackingFrame(const ZellTrackingEvent& earlier, const ZellTrackingEvent& later,
                              ZellTrackingEvent& output, float factor);

ZellHand InterpolateHand(const ZellHand& earlier, const ZellHand& later, float factor);

}  // namespace zell
