/*
 * Lets the model rest between frames: skips_frame() sets inactive_ after too long without a hand,
 * and only result_came() clears it.
 */
#include "tracking/runner/LowPower.h"

#include <algorithm>

namespace zell {

bool LowPower::skips_frame(Clock::time_point now) {
  if (!settings_) return false;
  inactive_ = inactive_ || now - last_hand_ > settings_->inactive_time;
  // At 2 fps, frames within 500 ms of the last run are skipped; 0 skips none.
  const int32_t fps = settings_->reduced_model_fps;
  return inactive_ && now - last_run_ < std::chrono::milliseconds(fps == 0 ? 0 : 1000 / fps);
}

void LowPower::result_came(const kr::TrackingHands& hands, Clock::time_point now) {
  if (hands.hand_count == 0) return;
  last_hand_ = now;
  if (!settings_) return;
  const auto last = hands.blocks.begin() + std::min<size_t>(hands.hand_count, hands.blocks.size());
  if (!settings_->exit_with_pose || std::any_of(hands.blocks.begin(), last, [this](const ZellHand& hand) {
        return hand.ratio_1 > settings_->exit_pose_strength;
      }))
    inactive_ = false;
}

}  // namespace zell
