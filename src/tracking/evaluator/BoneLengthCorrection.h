// Keeps the tracked hands of a user at one size.
#pragma once

#include <chrono>

#include "tracking/evaluator/BoneLengths.h"
#include "tracking/evaluator/PoseData.h"

namespace zell {

// The lengths are the user's own from the settings, or else those of each hand when it was seen best so far; a hand
// that was away for 5 seconds may be another one and starts over.
class BoneLengthCorrection {
 public:
  using Clock = std::chrono::steady_clock;

  // Throws std::runtime_error when the user's file can't be opened.
  BoneLengthCorrection();

  // Looks at the hands of a frame as the model made them. The threshold is the model's for losing a hand.
  void learn(const PoseData& pose, float kill_threshold, Clock::time_point now = Clock::now());

  // Read and write 24 joints.
  void correct_left(float* joints) const { apply_bone_lengths(joints, left_.lengths); }
  void correct_right(float* joints) const { apply_bone_lengths(joints, right_.lengths); }

 private:
  struct Hand {
    void learn(const std::vector<float>& joints, float confidence, bool present, Clock::time_point now);

    BoneLengths lengths;  // empty until known
    float best_confidence = 0;
    Clock::time_point last_present{};
  };

  Hand left_, right_;
  bool learning_;
};

}  // namespace zell
