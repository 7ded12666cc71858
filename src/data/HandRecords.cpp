/*
 * Keeps a tracking event's `hands` pointer on its own blocks through copies and moves, and
 * compares records by their bytes. The base class part copies the other object's pointer, so each
 * constructor and the move assignment must set it again afterwards.
 */
#include "data/HandRecords.h"

#include <cstring>
#include <utility>

namespace kr {

TrackingHands::TrackingHands(const TrackingHands& other)
    : ZellTrackingEvent(other), blocks(other.blocks), joints(other.joints) {
  hands = blocks.data();
}

TrackingHands::TrackingHands(TrackingHands&& other) noexcept
    : ZellTrackingEvent(other), blocks(other.blocks), joints(std::move(other.joints)) {
  hands = blocks.data();
}

TrackingHands& TrackingHands::operator=(const TrackingHands& other) {
  // The copy is made first: if allocating the joints throws, this object is unchanged.
  return *this = TrackingHands(other);
}

TrackingHands& TrackingHands::operator=(TrackingHands&& other) noexcept {
  ZellTrackingEvent::operator=(other);
  blocks = other.blocks;
  joints = std::move(other.joints);
  // Until here `hands` points into other's blocks and would dangle once other is gone.
  hands = blocks.data();
  return *this;
}

}  // namespace kr

bool operator==(const ZellVector& a, const ZellVector& b) {
  return std::memcmp(&a, &b, sizeof a) == 0;
}
bool operator==(const ZellQuaternion& a, const ZellQuaternion& b) {
  return std::memcmp(&a, &b, sizeof a) == 0;
}
// Without padding, the whole record compares like its parts.
bool operator==(const ZellHeadPoseEvent& a, const ZellHeadPoseEvent& b) {
  return std::memcmp(&a, &b, sizeof a) == 0;
}
