// The tracking result of one frame, and the comparison of the records it is made of.
#pragma once

#include <array>
#include <cstddef>
#include <vector>

#include "data/ZellRecords.h"

// Clients, recordings and applications rely on these layouts.
static_assert(sizeof(ZellVector) == 12 && sizeof(ZellQuaternion) == 16);
static_assert(sizeof(ZellBone) == 44 && sizeof(ZellDigit) == 184 && sizeof(ZellPalm) == 80 && sizeof(ZellHand) == 1084);
static_assert(sizeof(ZellTrackingEvent) == 48 && offsetof(ZellTrackingEvent, hands) == 36);
static_assert(sizeof(ZellFrameStatistics) == 12 && sizeof(ZellIMUEvent) == 48);
static_assert(sizeof(ZellHeadPoseEvent) == 60 && sizeof(ZellFiducialPoseEvent) == 56);

namespace kr {

// What one evaluator found in one frame: a tracking event that owns its hands. `hands` always points to its own
// `blocks`, also after a copy; `statistics` stays null.
struct TrackingHands : ZellTrackingEvent {
  std::array<ZellHand, 2> blocks{};
  // The evaluator's joints of the first and the second hand it reported, in millimetres. Not in the order of `blocks`.
  std::array<std::vector<ZellVector>, 2> joints;

  TrackingHands() : ZellTrackingEvent{} { hands = blocks.data(); }
  TrackingHands(const TrackingHands& other);
  TrackingHands(TrackingHands&& other) noexcept;
  TrackingHands& operator=(const TrackingHands& other);
  TrackingHands& operator=(TrackingHands&& other) noexcept;
};

}  // namespace kr

// These compare bit for bit: a negative zero differs from zero, a NaN equals itself.
bool operator==(const ZellVector& a, const ZellVector& b);
bool operator==(const ZellQuaternion& a, const ZellQuaternion& b);
bool operator==(const ZellHeadPoseEvent& a, const ZellHeadPoseEvent& b);
