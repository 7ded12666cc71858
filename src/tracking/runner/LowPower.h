// Runs the model less often while nobody shows a hand.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "data/HandRecords.h"

namespace zell {

struct LowPowerSettings {
  int32_t reduced_model_fps = 2;
  std::chrono::milliseconds inactive_time{10'000};  // without a hand, until the rate goes down
  bool exit_with_pose = false;                      // a hand must pinch to bring the full rate back
  float exit_pose_strength = 0.7f;                  // of that pinch
};

class LowPower {
 public:
  using Clock = std::chrono::steady_clock;

  // Without settings every frame is run once.
  LowPower(const std::optional<LowPowerSettings>& settings, Clock::time_point now)
      : settings_(settings), last_hand_(now), last_run_(now) {}

  bool skips_frame(Clock::time_point now);
  // In between, the model loses sight of the hands; it needs some runs on one frame to find them.
  int runs_per_frame() const { return inactive_ ? 3 : 1; }
  void model_ran(Clock::time_point now) { last_run_ = now; }
  void result_came(const kr::TrackingHands& hands, Clock::time_point now);

 private:
  const std::optional<LowPowerSettings> settings_;
  Clock::time_point last_hand_, last_run_;
  bool inactive_ = false;
};

}  // namespace zell
