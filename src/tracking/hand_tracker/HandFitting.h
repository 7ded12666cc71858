// Poses the hand model so that it matches the joints that a tracking model reports.
#pragma once

#include <Eigen/Core>
#include <array>

#include "tracking/hand_tracker/CapsuleHand.h"

namespace zell {

// The 28 joints of one hand in millimetres. Finger f has its knuckle at 5f and its tip at 5f + 3; the thumb has its
// first joint there. The metacarpal of finger f starts at 5f - 1. 24 and 25 lie across the wrist, 26 and 27 across the
// forearm behind it.
using JointSet = std::array<Eigen::Vector3f, 28>;

bool is_finite(const JointSet& joints);
// The joints that a tracking model would report of this hand.
JointSet HandMeasurementPoints(const CapsuleHand& hand);

// Sums over pairs of a model's point x and its measured place y.
struct AlignmentMoments {
  Eigen::Matrix3d products = Eigen::Matrix3d::Zero();  // x y^T
  Eigen::Vector3d model = Eigen::Vector3d::Zero();
  Eigen::Vector3d measured = Eigen::Vector3d::Zero();
  double model_squares = 0;
  int count = 0;

  void add(const Eigen::Vector3d& x, const Eigen::Vector3d& y);
};

struct Alignment {
  Eigen::Matrix3d rotation = Eigen::Matrix3d::Identity();
  Eigen::Vector3d translation = Eigen::Vector3d::Zero();
};

// The rotation and translation that bring the model's points closest to the measured ones. Neither, when the sums
// aren't finite.
Alignment solve_alignment(const AlignmentMoments& moments);

// The joint angles that lead the finger of an aligned hand through the ends of its three segments.
FingerParams fit_finger(const CapsuleHand& hand, int finger, const Eigen::Vector3d& a, const Eigen::Vector3d& b,
                        const Eigen::Vector3d& c);
// The same for a finger that is already laid out.
FingerParams fit_finger_to_chain(const CapsuleHand& hand, int finger, const Capsoodle& chain);

// Joints that aren't finite leave what hangs on them at rest: the hand is finite whatever comes in. The scale and the
// divisor must be finite and positive.
void fit_hand(const JointSet& joints, CapsuleHand& hand, bool is_left, double scale, double finger_length_divisor);
// Then lays the finger segments exactly on the joints. The rest of the hand stays where the fit has put it.
void fit_hand_squishy(const JointSet& joints, CapsuleHand& hand, bool is_left, double scale);

}  // namespace zell
