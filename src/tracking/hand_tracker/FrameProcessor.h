// Runs an evaluator on a frame and turns what it says into tracked hands.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "data/FrameInfo.h"
#include "foundation/metrics/StatsCounter.h"
#include "tracking/evaluator/IEvaluator.h"
#include "tracking/hand_tracker/HandTracker.h"
#include "tracking/hand_tracker/ImageHandStateV5.h"

namespace zell {

struct FrameInput {
  const FrameInfo& info;
  const HandTracker::Frames& frames;
  const std::shared_ptr<const Calibration>& calibration;
  float frame_rate;
};

// What is known of the hands that one evaluator follows.
struct HandMemory {
  std::array<ImageHandStateV5, 2> hands;         // left, right
  std::pair<float, float> confidences = {0, 0};  // left, right
};

// Whether the evaluator can work on that many frames.
bool fits(const IEvaluator& evaluator, const HandTracker::Frames& frames);

// Several threads may run at once, each with its own evaluator and memory: they share the numbering of the hands.
class FrameProcessor {
 public:
  explicit FrameProcessor(bool squishy_hands);

  struct Result {
    kr::TrackingHands hands;
    std::vector<Tensor> patches;  // the evaluator's, until its next run
  };
  Result run(IEvaluator& evaluator, const FrameInput& input, HandMemory& memory);

 private:
  // One side of a hand pair, as the evaluator tells it.
  struct Observation {
    JointSet joints;  // millimetres
    float score;      // above 0 when the hand is there
  };
  struct Side {
    explicit Side(const char* name);

    const char* name;
    StatsCounter::Counter &created, &lost;  // when that happened last, in microseconds
  };

  static Observation observe(const std::vector<float>& joints, const std::vector<float>& score);
  void process_output_hand_3d(ImageHandStateV5& state, int64_t time, const Observation& hand, bool is_left);

  const bool squishy_hands_;
  std::atomic<int32_t> last_hand_id_ = 0;
  const Side left_{"left"}, right_{"right"};
  StatsCounter::Counter& evaluator_duration_;  // nanoseconds
};

}  // namespace zell
