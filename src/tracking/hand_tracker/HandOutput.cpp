/*
 * Translates a fitted hand into the plain records that are given out. no_hands makes a result that
 * carries only the frame's data, and each call of add_hand then appends one record to it.
 * Confidence, palm velocity and measures are copied from the state's output, so they must be up to
 * date before. Orientations are built as three axes and end as quaternions, which can't express a
 * mirrored hand.
 */
#include "tracking/hand_tracker/HandOutput.h"

#include <Eigen/LU>
#include <algorithm>
#include <array>
#include <limits>

#include "geometry/PoseTransform.h"
#include "geometry/Quaternions.h"

namespace zell {
namespace {

using Eigen::Matrix3d;
using Eigen::Vector3d;

// Joints far beyond any room must not become infinite on the way out.
float to_float(double value) {
  constexpr double largest = std::numeric_limits<float>::max();
  // Converting a double beyond float's range is undefined in C++, so the clamp comes first: 1e39
  // becomes about 3.4e38. A NaN passes through unchanged.
  return static_cast<float>(std::clamp(value, -largest, largest));
}

ZellVector to_vector(const Vector3d& v) {
  return {to_float(v.x()), to_float(v.y()), to_float(v.z())};
}

// A mirrored basis gets its x axis turned round.
ZellQuaternion to_quaternion(Matrix3d basis) {
  // Only a proper rotation has a quaternion. Turning x round leaves y and z, the back of the hand
  // and the line of the bone, as they were.
  if (basis.determinant() < 0) basis.col(0) *= -1;
  const Eigen::Quaternionf q = Eigen::Quaterniond(basis).cast<float>();
  return {q.x(), q.y(), q.z(), q.w()};
}

ZellPalm palm(const CapsuleHand& hand, const Vector3d& velocity) {
  ZellPalm palm{};
  palm.position = to_vector(hand.translation);
  palm.velocity = to_vector(velocity);
  // The second column points to the back of the hand and the third to the wrist, so both are
  // negated: an unrotated hand has normal (0, -1, 0) and direction (0, 0, -1).
  palm.normal = to_vector(-hand.rotation.col(1));
  palm.width = to_float(hand_model_constants().palm_width * hand.scale);
  palm.direction = to_vector(-hand.rotation.col(2));
  palm.orientation = PalmOrientation(palm.normal, palm.direction);
  return palm;
}

ZellBone forearm(const CapsuleHand& hand) {
  const RoundedRectangle& arm = hand.forearm_slab;
  Matrix3d basis;
  // half_b runs from elbow to wrist, so the z axis points back along the arm, as it does for the
  // finger bones.
  basis << -arm.half_a.normalized(), (hand.has_proper_rotation() ? 1 : -1) * arm.normal, -arm.half_b.normalized();
  // The width takes in the rounding on both sides: half_a of length 20 and a radius of 10 give 60.
  return {to_vector(hand.forearm_elbow_end()), to_vector(hand.forearm_wrist_end()),
          to_float(2 * (arm.half_a.norm() + arm.radius)), to_quaternion(basis)};
}

// x, y and z of the four bones of a finger, as columns: z points back along the bone, y to the back of the hand. Those
// of a left hand are mirrored.
std::array<Matrix3d, 4> bone_bases(const CapsuleHand& hand, int finger) {
  const Vector3d forward = hand.finger_forward_world(finger), up = hand.finger_up_world(finger);
  std::array<Matrix3d, 4> bases;
  // For an unrotated left hand with forward (0, 0, -1) and up (0, 1, 0) this gives x = (-1, 0, 0),
  // y = (0, 1, 0), z = (0, 0, 1), which is mirrored.
  bases[0] << (hand.has_proper_rotation() ? -1 : 1) * forward.cross(up), up, -forward;
  Vector3d before = forward;
  for (int i = 0; i < 3; ++i) {
    const Vector3d& bone = hand.fingers[finger].segment[i].axis;
    // Each basis is the one before, turned as the finger bends from bone to bone, so the loop has
    // to run from the knuckle to the tip.
    bases[i + 1] = RotationBetween(before, bone) * bases[i];
    before = bone;
  }
  return bases;
}

ZellDigit digit(const CapsuleHand& hand, int finger) {
  const Capsoodle& solid = hand.fingers[finger];
  const auto& [first, second, third] = solid.segment;
  // Five joints bound four bones: bone i runs from joint i to joint i + 1.
  const Vector3d joints[] = {hand.metacarpal_base(finger), first.start, second.start, third.start, third.end()};
  const std::array<Matrix3d, 4> bases = bone_bases(hand, finger);
  ZellDigit digit{.digit_index = static_cast<uint32_t>(finger), .bones = {}, .flag = hand.finger_extended(finger)};
  for (int i = 0; i < 4; ++i)
    digit.bones[i] = {to_vector(joints[i]), to_vector(joints[i + 1]), to_float(2 * solid.radius),
                      to_quaternion(bases[i])};
  return digit;
}

}  // namespace

kr::TrackingHands no_hands(const FrameInfo& info, float frame_rate) {
  kr::TrackingHands result;
  result.frame_id = result.tracking_frame_id = info.frame_id;
  result.timestamp = info.timestamp;
  result.frame_rate = frame_rate;
  return result;
}

void add_hand(const ImageHandStateV5& state, kr::TrackingHands& result) {
  const CapsuleHand& hand = state.hand;
  const HandMeasures& measures = state.output.measures;
  // Takes the next free record and counts it in one step. There is no check for room, so callers
  // must not add more hands than blocks can hold.
  ZellHand& record = result.blocks[result.hand_count++];
  record.id = static_cast<uint32_t>(hand.hand_id);
  // fit_hand gives left hands a proper rotation and right hands a mirrored one, so 0 is left and 1
  // is right.
  record.type = hand.has_proper_rotation() ? 0 : 1;
  record.confidence = state.output.confidence;
  // An update before the creation would wrap round to a huge unsigned number: 1500 - 2000 becomes
  // 0 instead.
  record.tracked_time = static_cast<uint64_t>(std::max<int64_t>(hand.update_time - hand.create_time, 0));
  record.distance = to_float(measures.pinch_distance);
  record.angle = to_float(measures.curl_angle);
  record.ratio_1 = to_float(measures.pinch_strength);
  record.ratio_2 = to_float(measures.grip_strength);
  record.palm = palm(hand, state.output.palm_velocity);
  for (int finger = 0; finger < finger_count; ++finger) record.digits[finger] = digit(hand, finger);
  record.arm = forearm(hand);
}

}  // namespace zell
