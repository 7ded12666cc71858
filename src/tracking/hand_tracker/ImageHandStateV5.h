// What the tracker remembers of one hand from frame to frame.
#pragma once

#include <Eigen/Core>
#include <cstdint>
#include <optional>

#include "tracking/hand_tracker/CapsuleHand.h"
#include "tracking/hand_tracker/HandFitting.h"
#include "tracking/hand_tracker/HandMeasures.h"
#include "tracking/hand_tracker/NonRigidKalman.h"

namespace zell {

// What clients learn of a hand besides its shape.
struct HandOutputInfo {
  HandMeasures measures;
  float confidence = 1;
  Eigen::Vector3d palm_velocity = Eigen::Vector3d::Zero();  // millimetres per second
};

// One hand of one evaluator; a value that is copied to try a new evaluator. When the hand is lost, everything but
// `tracked` stays as it was.
struct ImageHandStateV5 {
  CapsuleHand hand;
  NonRigidKalman<28> filter;  // at the default hand; frames don't move it
  HandOutputInfo output;
  bool tracked = false;

  ImageHandStateV5();

  void start_track(int32_t hand_id, int64_t time);
  // Takes over the joints of a frame. The measures and the velocity stay as they are when a joint isn't finite, and
  // when the time is that of the frame before.
  void update(const JointSet& joints, bool is_left, bool squishy, int64_t time);

 private:
  struct PalmPlace {
    Eigen::Vector3d position;
    int64_t time;  // microseconds
  };

  void fit(const JointSet& joints, bool is_left, bool squishy);
  void measure(int64_t time);
  Eigen::Vector3d palm_velocity(int64_t time) const;

  std::optional<PalmPlace> last_palm_;  // in this track
  std::optional<int64_t> measured_at_;
};

}  // namespace zell
