// The hand model takes the pose that its joints come from, and survives joints that come from nowhere.
#include "tracking/hand_tracker/HandFitting.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

#include "tests/tracking/hand_tracker/HandScenes.h"

namespace zell {
namespace {

// Floats, because the joints are stored as floats.
constexpr float nan = std::numeric_limits<float>::quiet_NaN();
constexpr float infinity = std::numeric_limits<float>::infinity();

// Everything that the output is made of.
bool all_finite(const CapsuleHand& hand) {
  // One bad number anywhere keeps the result false, since each later step is joined to it with
  // "and".
  bool finite = hand.translation.allFinite() && hand.rotation.allFinite() && hand.arm_params.allFinite() &&
                hand.forearm_slab.centre.allFinite() && hand.forearm_slab.half_b.allFinite();
  for (int finger = 0; finger < finger_count; ++finger) {
    finite = finite && hand.finger_params[finger].allFinite();
    for (const Capsule& segment : hand.fingers[finger].segment)
      finite = finite && segment.start.allFinite() && segment.axis.allFinite() && segment.axis_w.allFinite();
  }
  return finite;
}

// Joints are made from a known hand and fitted with a fresh one, which must arrive at the same
// parameters. The side is passed in, as the fit takes it from the caller.
TEST(HandFit, FindsThePoseOfEitherHand) {
  for (const CapsuleHand& truth : {left_hand(0.2), left_hand(1.1), mirrored(left_hand(0.7))}) {
    const JointSet joints = HandMeasurementPoints(truth);
    CapsuleHand hand;
    fit_hand(joints, hand, truth.has_proper_rotation(), 1, 1);
    // The joints are floats, which near 300 mm are spaced about 0.00003 mm apart. That error
    // weighs little on the whole hand but more on the angles of short finger segments, so the
    // tolerance grows from the palm to the fingers.
    EXPECT_TRUE(hand.rotation.isApprox(truth.rotation, 1e-5)) << hand.rotation;
    EXPECT_TRUE(hand.translation.isApprox(truth.translation, 1e-5)) << hand.translation;
    EXPECT_TRUE(hand.arm_params.isApprox(truth.arm_params, 1e-4)) << hand.arm_params;
    for (int finger = 0; finger < finger_count; ++finger)
      EXPECT_TRUE(hand.finger_params[finger].isApprox(truth.finger_params[finger], 1e-3)) << hand.finger_params[finger];
  }
}

TEST(HandFit, LaysSquishyFingersOnJointsThatNoHandModelReaches) {
  JointSet joints = HandMeasurementPoints(left_hand());
  // Joint 8 is the tip of finger 1. This moves it by about 23 mm, to where segments of fixed
  // length and limited bends don't lead.
  joints[8] += Eigen::Vector3f(5, -20, 11);
  CapsuleHand hand;
  fit_hand_squishy(joints, hand, true, 1);
  EXPECT_LT((hand.fingers[1].tip() - joints[8].cast<double>()).norm(), 1e-4);
  // The same joints with the stricter fit: it keeps to the model and so must miss the tip by more
  // than a millimetre.
  fit_hand(joints, hand, true, 1, 1);
  EXPECT_GT((hand.fingers[1].tip() - joints[8].cast<double>()).norm(), 1);
}

// Each set of joints lacks something that a fit would divide by or normalise. The answer may be
// any pose, but no number in it may be NaN or infinite.
TEST(HandFit, StaysFiniteWhateverTheJoints) {
  const JointSet good = HandMeasurementPoints(left_hand());
  JointSet one_place, far_away = good;
  // With all joints in one place there is no direction and no length to be found.
  one_place.fill(Eigen::Vector3f(10, 200, 30));
  // Coordinates of some hundred millimetres become about 3e37, which a float can still hold, but
  // whose square it can't.
  for (auto& joint : far_away) joint *= 1e35f;
  std::vector<JointSet> cases = {one_place, far_away};
  // Each joint in turn gets one bad coordinate while its x and z stay good, so a check of x alone
  // wouldn't be enough.
  for (size_t i = 0; i < good.size(); ++i)
    for (const float bad : {nan, infinity, -infinity}) {
      cases.push_back(good);
      cases.back()[i].y() = bad;
    }
  // Keeps whatever the fits print out of the test's output. The capture has to be ended below, or
  // the next one couldn't start.
  testing::internal::CaptureStdout();
  for (const JointSet& joints : cases) {
    CapsuleHand hand;
    fit_hand(joints, hand, true, 1, 1);
    EXPECT_TRUE(all_finite(hand));
    // Starts from the hand that the first fit left behind, and asks for the other side.
    fit_hand_squishy(joints, hand, false, 1);
    EXPECT_TRUE(all_finite(hand));
  }
  testing::internal::GetCapturedStdout();
}

TEST(HandFit, KeepsAnArmStraightThatTheModelDoesNotKnow) {
  for (const CapsuleHand& truth : {left_hand(), mirrored(left_hand())}) {
    JointSet joints = HandMeasurementPoints(truth);
    // Joints from 24 on belong to the arm, and a model without an arm leaves them at zero.
    std::fill(joints.begin() + 24, joints.end(), Eigen::Vector3f::Zero());
    CapsuleHand hand;
    fit_hand(joints, hand, truth.has_proper_rotation(), 1, 1);
    // Exactly zero, though the true hand has a bent wrist: the zeros must be recognised as absent,
    // not fitted as a place at the origin.
    EXPECT_EQ(hand.arm_params, Eigen::Vector4d::Zero());
  }
}

TEST(HandFit, GivesEqualJointsNoRotation) {
  AlignmentMoments moments;
  // Different points are all matched to the same one, so any rotation fits equally well. These
  // coordinates have no exact binary form, so rounding may leave tiny remainders, which must not
  // be taken for a direction.
  for (int finger = 0; finger < finger_count; ++finger) moments.add(finger_geometry(finger).base, {0.1, 200.3, 30.7});
  EXPECT_EQ(solve_alignment(moments).rotation, Eigen::Matrix3d::Identity());
}

TEST(CapsuleHand, MirrorsEverySolid) {
  const CapsuleHand left = left_hand(0.9), right = mirrored(left);
  // Takes a world point of the left hand to where the right hand must have it: x changes sign, y
  // and z stay.
  const Eigen::Matrix3d mirror = Eigen::Vector3d(-1, 1, 1).asDiagonal();
  const auto expect_mirrored = [&](const Eigen::Vector3d& a, const Eigen::Vector3d& b) {
    EXPECT_LT((mirror * a - b).norm(), 1e-9);
  };
  for (int finger = 0; finger < finger_count; ++finger) {
    expect_mirrored(left.fingers[finger].tip(), right.fingers[finger].tip());
    expect_mirrored(left.metacarpal_base(finger), right.metacarpal_base(finger));
  }
  expect_mirrored(left.forearm_elbow_end(), right.forearm_elbow_end());
  expect_mirrored(left.forearm_capsule.end(), right.forearm_capsule.end());
  expect_mirrored(left.thumb_link.end(), right.thumb_link.end());
  // The vertices are kept in the palm's own coordinates, and point() brings them into the world.
  expect_mirrored(left.palm.point(left.palm.vertex[2]), right.palm.point(right.palm.vertex[2]));
}

// A default hand lies unturned at the origin, so its measures can be read straight from its
// points, in millimetres.
TEST(CapsuleHand, HasTheMeasuresOfAnAverageHand) {
  const CapsuleHand hand;
  EXPECT_NEAR((hand.fingers[1].tip() - hand.fingers[1].segment[2].start).norm(), 12.18, 1e-9);
  EXPECT_NEAR((hand.metacarpal_base(1) - hand.finger_base_world(1)).norm(), 68.12, 1e-6);
  EXPECT_TRUE(hand.fingers[1].segment[0].axis.isApprox(39.78 * finger_geometry(1).forward, 1e-9));
  // The forearm runs along positive z from 70 to 320, which makes it 250 long.
  EXPECT_NEAR(hand.forearm_wrist_end().z(), 70, 1e-9);
  EXPECT_NEAR(hand.forearm_elbow_end().z(), 320, 1e-9);
  // How far a finger can spread depends on its bend. Finger 4 has -0.3 to 0.18 at a flex of 1, and
  // a third of that at 2.5. Finger 0 goes the other way: its range is wider at a flex of 1.5 than
  // at none.
  const struct {
    int finger;
    double curl, flex, lower, upper;
  } ranges[] = {{1, 0, 0, -0.3, 0.3},   {4, 0, 2.5, -0.1, 0.06},    {0, 0, 0, 0.062685, 0.5},
                {0, 0, 1.5, -0.5, 0.5}, {2, 0.2, 0, -0.276, 0.276}, {4, 0, 1, -0.3, 0.18}};
  for (const auto& range : ranges) {
    const auto [lower, upper] = CapsuleHand::spread_range(range.finger, {range.curl, range.flex, 0, 0});
    EXPECT_NEAR(lower, range.lower, 1e-9) << range.finger;
    EXPECT_NEAR(upper, range.upper, 1e-9) << range.finger;
  }
}

}  // namespace
}  // namespace zell
