/*
 * Derives four figures from a posed hand. Grip strength and curl angle read the joint angles, the
 * two pinch figures the laid-out fingers, so they follow different sources where the two disagree.
 */
#include "tracking/hand_tracker/HandMeasures.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numbers>

namespace zell {
namespace {

constexpr double infinity = std::numeric_limits<double>::infinity();

// The least bent of the four fingers decides, so one straight finger brings the grip to 0. A
// finger counts by the larger of its two angles: 0.7 gives (0.7 - 0.4) / 0.6 = 0.5.
double grip_strength(const CapsuleHand& hand) {
  double least_bent = infinity;
  for (int finger = 1; finger < finger_count; ++finger)
    least_bent = std::min(least_bent, std::max(hand.finger_params[finger][Curl1], hand.finger_params[finger][Flex]));
  return std::clamp((least_bent - 0.4) / 0.6, 0.0, 1.0);
}

// The ramp falls with distance: at scale 1, tips 41 apart give (41 - 60) / (22 - 60) = 0.5.
double pinch_strength(const CapsuleHand& hand) {
  double nearest = infinity;
  for (int finger = 1; finger < finger_count; ++finger)
    nearest = std::min(nearest, (hand.fingers[0].tip() - hand.fingers[finger].tip()).norm());
  const double apart = 60 * hand.scale, together = 22 * hand.scale;
  return std::clamp((nearest - apart) / (together - apart), 0.0, 1.0);
}

double curl_angle(const CapsuleHand& hand) {
  double sum = 0;
  for (int finger = 1; finger < finger_count; ++finger) {
    const FingerParams& params = hand.finger_params[finger];
    sum += params[Curl1] + params[Flex] + params[Curl2];
  }
  return std::clamp(sum / 4, 0.0, std::numbers::pi);
}

// Leaves out the first segment of both fingers. Squares are compared, and the root is taken once
// at the end.
double pinch_distance(const CapsuleHand& hand) {
  double nearest2 = infinity;
  for (int thumb = 1; thumb < 3; ++thumb)
    for (int index = 1; index < 3; ++index)
      nearest2 = std::min(nearest2, hand.fingers[0].segment[thumb].segment_distance2(hand.fingers[1].segment[index]));
  return std::sqrt(nearest2);
}

}  // namespace

HandMeasures measure_hand(const CapsuleHand& hand) {
  return {grip_strength(hand), pinch_strength(hand), curl_angle(hand), pinch_distance(hand)};
}

}  // namespace zell
