// How far a hand is closed and how it pinches.
#pragma once

#include "tracking/hand_tracker/CapsuleHand.h"

namespace zell {

struct HandMeasures {
  double grip_strength = 0;   // 0 to 1
  double pinch_strength = 0;  // 0 to 1
  double curl_angle = 0;      // mean of the four fingers, 0 to pi
  double pinch_distance = 0;  // millimetres between the cores of thumb and index finger
};

HandMeasures measure_hand(const CapsuleHand& hand);

}  // namespace zell
