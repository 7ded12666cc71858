/*
 * Runs the evaluator on a set of frames and turns its answer into tracked hands for the output.
 * run() times the evaluator, reads both sides from the pose and lets process_output_hand_3d()
 * start, update or end the track of each. The tracks live in the caller's HandMemory, so a hand
 * keeps its id only if the same memory comes back with the next frames. Tracked hands are added
 * left first, and the gestures come last because they are set on hands already in the result.
 */
#include "tracking/hand_tracker/FrameProcessor.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <string>

#include "foundation/log/Logger.h"
#include "tracking/hand_tracker/HandOutput.h"

namespace zell {
namespace {

// 1 for a model that is sure, 0 for one that is about to lose the hand.
float confidence(float log_variance, float kill_threshold) {
  // Avoids a division by zero; such an evaluator counts as fully sure.
  if (kill_threshold == 0) return 1;
  // A variance of 0.25 with a threshold of 1 gives 0.75. At or above a positive threshold the
  // result is 0, and a NaN also gives 0, as it fails the comparison below.
  const float certainty = 1 - std::exp(log_variance) / kill_threshold;
  return certainty > 0 ? std::min(certainty, 1.0f) : 0.0f;
}

std::pair<float, float> confidences(const IEvaluator& evaluator, const PoseData& pose) {
  const float threshold = evaluator.getKillThreshold();
  return {confidence(pose.left_log_variance()[0], threshold), confidence(pose.right_log_variance()[0], threshold)};
}

std::vector<ZellVector> joint_list(const JointSet& joints) {
  // A NaN or infinite coordinate goes out as 0, while the joint's other coordinates stay.
  const auto finite = [](float value) { return std::isfinite(value) ? value : 0.0f; };
  std::vector<ZellVector> list;
  list.reserve(joints.size());
  for (const Eigen::Vector3f& joint : joints) list.push_back({finite(joint.x()), finite(joint.y()), finite(joint.z())});
  return list;
}

void add_gestures(std::pair<uint32_t, uint32_t> gestures, kr::TrackingHands& hands) {
  // Indices 0 and 1 set bit 0 alone; 2, 3 and 4 add bit 1, 2 or 3 to it. A larger index leaves the
  // flags as they were.
  constexpr std::array<uint32_t, 5> flags = {1, 1, 3, 5, 9};
  for (uint32_t i = 0; i < hands.hand_count; ++i) {
    // The block's type tells the side, which its position can't when only one hand is tracked.
    const uint32_t gesture = hands.blocks[i].type == 0 ? gestures.first : gestures.second;
    ZELL_LOG(console, trace, "gesture index: {}", gesture);
    if (gesture < flags.size()) hands.blocks[i].flags |= flags[gesture];
  }
}

void trace(const PoseData& pose) {
  // Spares the box reads and exponentials when nothing would be logged.
  if (!kestrover::log::console_logger()->should_log(kestrover::log::Level::trace)) return;
  const PoseData::Box left = pose.left_box()[0], right = pose.right_box()[0];
  ZELL_LOG(console, trace, "variance: left {}, right {}", std::exp(pose.left_log_variance()[0]),
           std::exp(pose.right_log_variance()[0]));
  ZELL_LOG(console, trace, "lhand: {}, {}, {}, scale {}", left[0], left[1], left[2], left[3]);
  ZELL_LOG(console, trace, "rhand: {}, {}, {}, scale {}", right[0], right[1], right[2], right[3]);
}

}  // namespace

bool fits(const IEvaluator& evaluator, const HandTracker::Frames& frames) {
  // Frame subtraction needs exactly three frames; without it any number passes.
  return !evaluator.usesFrameSubtraction() || frames.size() == 3;
}

FrameProcessor::Side::Side(const char* name)
    : name(name),
      created(StatsCounter::instance().counter(std::string("tracking::hand_created::") + name)),
      lost(StatsCounter::instance().counter(std::string("tracking::hand_lost::") + name)) {}

FrameProcessor::FrameProcessor(bool squishy_hands)
    : squishy_hands_(squishy_hands), evaluator_duration_(StatsCounter::instance().counter("evaluator::duration")) {}

FrameProcessor::Result FrameProcessor::run(IEvaluator& evaluator, const FrameInput& input, HandMemory& memory) {
  const auto start = std::chrono::steady_clock::now();
  EvaluatorOutput output = evaluator.getOutput(input.frames, input.calibration);
  evaluator_duration_ =
      static_cast<uint64_t>(std::chrono::nanoseconds(std::chrono::steady_clock::now() - start).count());
  const PoseData& pose = *output.pose;
  trace(pose);

  // Moves only the patches out of output, so pose stays valid for the rest of the method.
  Result result{no_hands(input.info, input.frame_rate), std::move(output.patches)};
  memory.confidences = confidences(evaluator, pose);
  const Observation hands[] = {observe(pose.left_joints(), pose.left_present()),
                               observe(pose.right_joints(), pose.right_present())};
  auto list = result.hands.joints.begin();
  for (int side = 0; side < 2; ++side) {
    ImageHandStateV5& state = memory.hands[side];
    // The iterator advances only for a side with a score, so a right hand alone fills the first
    // entry.
    if (hands[side].score != 0) *list++ = joint_list(hands[side].joints);
    process_output_hand_3d(state, input.info.timestamp, hands[side], side == 0);
    state.output.confidence = side == 0 ? memory.confidences.first : memory.confidences.second;
    if (!state.tracked) continue;
    if (result.hands.hand_count == 0) ZELL_LOG(console, trace, "PALM: {}", fmt::join(state.hand.translation, ", "));
    add_hand(state, result.hands);
  }
  if (output.gestures) add_gestures(*output.gestures, result.hands);
  return result;
}

FrameProcessor::Observation FrameProcessor::observe(const std::vector<float>& joints, const std::vector<float>& score) {
  Observation hand;
  // Reads x, y and z in a row, so joints needs three floats for each joint; 0.25 becomes 250.
  for (size_t i = 0; i < hand.joints.size(); ++i) hand.joints[i] = 1000 * Eigen::Vector3f(&joints[3 * i]);
  // A NaN score becomes 0, which ends a running track like a missing hand.
  hand.score = std::isnan(score[0]) ? 0 : score[0];
  return hand;
}

void FrameProcessor::process_output_hand_3d(ImageHandStateV5& state, int64_t time, const Observation& hand,
                                            bool is_left) {
  const Side& side = is_left ? left_ : right_;
  // A hand seen for the first time is started and updated in the same frame. The first frame
  // without a positive score ends the track, and later ones change nothing.
  if (hand.score > 0) {
    if (!state.tracked) {
      ZELL_LOG(console, debug, "Process hand {:<5} hand tracked state {}", side.name, hand.score);
      // The counter is shared by both sides, so two tracks don't get the same id, and a hand that
      // comes back gets a new one.
      state.start_track(++last_hand_id_, time);
      side.created = static_cast<uint64_t>(time);
    }
    state.update(hand.joints, is_left, squishy_hands_, time);
  } else if (state.tracked) {
    state.tracked = false;
    side.lost = static_cast<uint64_t>(time);
  }
}

}  // namespace zell
