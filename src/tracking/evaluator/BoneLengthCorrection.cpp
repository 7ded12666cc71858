/*
 * Holds the bone lengths of both hands, either loaded for the user or learned from tracked poses.
 * While learning, each hand keeps the lengths from its most confident pose so far. A hand that has
 * been away for five seconds loses that record, so the next pose can set the lengths anew.
 */
#include "tracking/evaluator/BoneLengthCorrection.h"

#include <cmath>

#include "foundation/log/Logger.h"

namespace zell {

namespace {

// 1 for a hand without variance, 0 from the threshold on.
float confidence_of(float log_variance, float kill_threshold) {
  // Avoids the division by zero below.
  if (kill_threshold == 0) return 0;
  // For a variance of 0.1 and a threshold of 0.5 the excess is -0.8 and the confidence 0.8. At 0.5
  // the excess is 0, and so is the confidence.
  const float excess = (std::exp(log_variance) - kill_threshold) / kill_threshold;
  return excess > 0 ? 0 : 1 - (excess + 1);
}

}  // namespace

BoneLengthCorrection::BoneLengthCorrection() {
  const auto lengths = load_user_bone_lengths();
  // Loaded lengths are final: learn then returns at once, for both hands.
  learning_ = !lengths;
  if (lengths)
    left_.lengths = right_.lengths = *lengths;
  else
    ZELL_LOG(console, info, "Enabling auto bone-length calibration");
}

void BoneLengthCorrection::learn(const PoseData& pose, float kill_threshold, Clock::time_point now) {
  if (!learning_) return;
  left_.learn(pose.left_joints(), confidence_of(pose.left_log_variance()[0], kill_threshold),
              pose.left_present()[0] != 0, now);
  right_.learn(pose.right_joints(), confidence_of(pose.right_log_variance()[0], kill_threshold),
               pose.right_present()[0] != 0, now);
}

void BoneLengthCorrection::Hand::learn(const std::vector<float>& joints, float confidence, bool present,
                                       Clock::time_point now) {
  // Only the record is dropped after the five seconds. The old lengths stay in use until another
  // pose is accepted.
  if (present)
    last_present = now;
  else if (now - last_present >= std::chrono::seconds(5))
    best_confidence = 0;
  // Written so that a NaN from the model never becomes the best.
  if (!(confidence >= best_confidence)) return;
  // An equal confidence gets here too, so among equals the latest pose wins.
  best_confidence = confidence;
  lengths = compute_bone_lengths(joints.data());
}

}  // namespace zell
