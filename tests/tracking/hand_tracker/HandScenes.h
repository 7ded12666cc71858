// Hands in front of a camera that isn't there: poses, and the evaluator and the device that report them.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "geometry/Rotations.h"
#include "tests/cameras/StubUvcDevice.h"
#include "tracking/evaluator/IEvaluator.h"
#include "tracking/hand_tracker/HandFitting.h"

// A hand 30 cm in front of the origin, turned out of all axes, with its fingers bent as given.
inline zell::CapsuleHand left_hand(double curl = 0.2) {
  zell::CapsuleHand hand;
  hand.translation = {40, 300, -20};
  hand.rotation = zell::RotationVectorToMatrix<double>({0.4, -0.7, 0.2});
  // Finger 0 is left out and keeps the bends of a default hand.
  for (int finger = 1; finger < zell::finger_count; ++finger) hand.finger_params[finger] = {curl, 0.1, 0.5, curl};
  hand.arm_params = {0.3, -0.2, 0, 0};
  // The solids follow from the pose and the bends, so this has to come after the last change to
  // either.
  hand.rebuild();
  return hand;
}

// The other hand, as if a mirror stood in the middle of the image.
inline zell::CapsuleHand mirrored(zell::CapsuleHand hand) {
  hand.translation.x() *= -1;
  // Negating one row turns the rotation into a reflection, with determinant -1. That sign is how
  // the rest of the code tells the hands apart: has_proper_rotation() is true for the left hand
  // and false for this one.
  hand.rotation.row(0) *= -1;
  hand.rebuild();
  return hand;
}

// What a model reports of one frame, in metres.
struct Pose {
  Pose() : values(zell::GenericPoseData::value_count) {}

  Pose& with(const zell::JointSet& joints, bool is_left, float score = 1) {
    // Joints come in millimetres and are stored as x, y, z in a row, so the y of joint 2 lands at
    // first + 7.
    const size_t first = is_left ? zell::GenericPoseData::left_joints_at : zell::GenericPoseData::right_joints_at;
    for (size_t i = 0; i < joints.size(); ++i)
      for (size_t axis = 0; axis < 3; ++axis) values[first + 3 * i + axis] = joints[i][axis] / 1000;
    values[is_left ? 182 : 183] = score;
    return *this;
  }
  // The side isn't asked for, since the sign of the rotation already tells it.
  Pose& with(const zell::CapsuleHand& hand) { return with(HandMeasurementPoints(hand), hand.has_proper_rotation()); }
  Pose& with_log_variance(float left, float right) {
    values[94] = left;
    values[180] = right;
    return *this;
  }

  std::vector<float> values;
};

inline Pose both_hands() {
  return Pose().with(left_hand()).with(mirrored(left_hand()));
}

// Reports the same pose for each frame until a test changes it, and counts how often it was asked.
class StubEvaluator : public zell::IEvaluator {
 public:
  explicit StubEvaluator(Pose pose = Pose(), bool subtracts = false) : pose(std::move(pose)), subtracts(subtracts) {}

  Pose pose;
  const bool subtracts;
  std::optional<std::pair<uint32_t, uint32_t>> gestures;
  // Runs after the count goes up and before the pose is copied, so a hook can still change what
  // this very call reports. An empty function would throw when called, hence the default that does
  // nothing.
  std::function<void()> on_run = [] {};
  int runs = 0, calibrations = 0;
  // Atomic, so that one thread can set a threshold while another reads it.
  std::atomic<float> init_threshold = 0, kill_threshold = 0;

  zell::EvaluatorOutput getOutput(const std::vector<std::shared_ptr<const zell::ImageFrame>>&,
                                  const std::shared_ptr<const zell::Calibration>&) override {
    ++runs;
    on_run();
    return {std::make_unique<zell::GenericPoseData>(pose.values), {}, gestures};
  }
  void setCameraCalibration(const std::shared_ptr<const zell::Calibration>&) override { ++calibrations; }
  void setInitThreshold(float threshold) override { init_threshold = threshold; }
  void setKillThreshold(float threshold) override { kill_threshold = threshold; }
  float getInitThreshold() const override { return init_threshold; }
  float getKillThreshold() const override { return kill_threshold; }
  zell::Model getModel() const override { return {"", 0, "", 2, {0, 0}, "", false, false, std::nullopt}; }
  bool usesFrameSubtraction() const override { return subtracts; }
};

// The calibration stays null until a test sets one.
class StubCamera : public StubUvcDevice {
 public:
  std::shared_ptr<const zell::Calibration> calibration;
  bool adjusts_exposure = false;
  int exposure_resets = 0;

  std::shared_ptr<const zell::Calibration> get_calibration() const override { return calibration; }
  bool supports_auto_exposure() const override { return adjusts_exposure; }
  void reset_exposure() override { ++exposure_resets; }
};
