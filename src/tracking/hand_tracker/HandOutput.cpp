#include "tracking/hand_tracker/HandOutput.h"

#include <Eigen/LU>
#include <algorithm>
#include <limits>

#include "geometry/PoseTransform.h"
#include "geometry/Quaternions.h"

namespace zell {

using Eigen::Matrix3d;
using Eigen::Vector3d;
using Eigen::Vector3f;
using FakeProtocol::Message::Frame;
using FakeProtocol::Message::FrameFinger;
using FakeProtocol::Message::FrameHand;

namespace {

// Joints far beyond any room must not become infinite on the way out.
float to_float(double value) {
  constexpr double largest = std::numeric_limits<float>::max();
  return static_cast<float>(std::clamp(value, -largest, largest));
}

Vector3f to_float(const Vector3d& v) {
  return {to_float(v.x()), to_float(v.y()), to_float(v.z())};
}

uint64_t time_visible(const CapsuleHand& hand) {
  return static_cast<uint64_t>(std::max<int64_t>(hand.update_time - hand.create_time, 0));
}

ZellVector record_vector(const Vector3f& v) {
  return {v.x(), v.y(), v.z()};
}

// A mirrored basis gets its x axis turned round.
ZellQuaternion record_quaternion(Matrix3d basis) {
  if (basis.determinant() < 0) basis.col(0) *= -1;
  const Eigen::Quaternionf q = Eigen::Quaterniond(basis).cast<float>();
  return {q.x(), q.y(), q.z(), q.w()};
}

void convert(const FrameHand& from, ZellHand& to) {
  to.id = static_cast<uint32_t>(from.id);
  to.type = from.is_left ? 0 : 1;
  to.confidence = from.confidence;
  to.tracked_time = from.time_visible;
  to.distance = from.pinch_distance;
  to.angle = from.curl_angle;
  to.ratio_1 = from.pinch_strength;
  to.ratio_2 = from.grip_strength;
  to.palm.position = record_vector(from.palm_position);
  to.palm.velocity = record_vector(from.palm_velocity);
  to.palm.normal = record_vector(from.palm_normal);
  to.palm.width = from.palm_width;
  to.palm.direction = record_vector(from.direction);
  to.palm.orientation = PalmOrientation(to.palm.normal, to.palm.direction);
  to.arm = {record_vector(from.elbow), record_vector(from.wrist), from.arm_width, record_quaternion(from.arm_basis)};
}

void convert(const FrameFinger& from, ZellDigit& to) {
  to.digit_index = static_cast<uint32_t>(from.id % 10);
  to.flag = from.is_extended;
  for (int i = 0; i < 4; ++i)
    to.bones[i] = {record_vector(from.joints[i]), record_vector(from.joints[i + 1]), from.width,
                   record_quaternion(from.bone_bases[i])};
}

void convert(const Frame& frame, kr::TrackingHands& result) {
  result.frame_id = result.tracking_frame_id = frame.frame_id;
  result.timestamp = frame.timestamp;
  result.frame_rate = frame.frame_rate;
  result.hand_count = static_cast<uint32_t>(std::min(frame.hands.size(), result.blocks.size()));
  for (uint32_t i = 0; i < result.hand_count; ++i) convert(frame.hands[i], result.blocks[i]);
  for (const auto* fingers : {&frame.extended_fingers, &frame.other_fingers})
    for (const FrameFinger& finger : *fingers)
      for (uint32_t i = 0; i < result.hand_count; ++i)
        if (frame.hands[i].id == finger.hand_id) convert(finger, result.blocks[i].digits[finger.id % 10]);
}

}  // namespace

HandSphere hand_sphere(const CapsuleHand& hand) {
  Matrix3d planes = Matrix3d::Zero();
  Vector3d offsets = Vector3d::Zero(), point_sum = Vector3d::Zero();
  double square_sum = 0;
  int count = 0;
  const auto add = [&](const Vector3d& bone, const Vector3d& end) {
    planes += bone * bone.transpose();
    offsets += bone * bone.dot(end);
    point_sum += end;
    square_sum += end.squaredNorm();
    ++count;
  };
  for (int finger = 0; finger < finger_count; ++finger) {
    const auto& segments = hand.fingers[finger].segment;
    if (finger > 0) add(-hand.metacarpal_length(finger) * hand.finger_forward_world(finger), segments[0].start);
    for (const Capsule& segment : segments) add(segment.axis, segment.end());
  }
  const Vector3d centre = planes.inverse() * offsets;
  if (!centre.allFinite()) return {hand.translation, std::numeric_limits<float>::epsilon()};
  const double mean_square = (square_sum - 2 * centre.dot(point_sum)) / count + centre.squaredNorm();
  return {centre, std::sqrt(std::max(mean_square, 0.0))};
}

std::array<Matrix3d, 4> bone_bases(const CapsuleHand& hand, int finger) {
  const Vector3d forward = hand.finger_forward_world(finger), up = hand.finger_up_world(finger);
  std::array<Matrix3d, 4> bases;
  bases[0] << (hand.has_proper_rotation() ? -1 : 1) * forward.cross(up), up, -forward;
  Vector3d before = forward;
  for (int i = 0; i < 3; ++i) {
    const Vector3d& bone = hand.fingers[finger].segment[i].axis;
    bases[i + 1] = RotationBetween(before, bone) * bases[i];
    before = bone;
  }
  return bases;
}

bool refresh_extended_flag(HandSnapshot& snapshot, int finger) {
  bool& extended = snapshot.extended[finger];
  extended = snapshot.hand.finger_extended(finger, extended ? 1.1 : 0.9);
  return extended;
}

void fill_hand(const HandSnapshot& snapshot, FrameHand& record) {
  const CapsuleHand& hand = snapshot.hand;
  const HandMeasures& measures = snapshot.output.measures;
  record.id = hand.hand_id;
  record.palm_position = to_float(hand.translation);
  record.direction = to_float(-hand.rotation.col(2));
  record.palm_velocity = to_float(snapshot.output.palm_velocity);
  record.palm_normal = to_float(-hand.rotation.col(1));
  const HandSphere sphere = hand_sphere(hand);
  record.sphere_centre = to_float(sphere.centre);
  record.sphere_radius = to_float(sphere.radius);
  record.time_visible = time_visible(hand);
  record.is_left = hand.has_proper_rotation();
  record.confidence = snapshot.output.confidence;
  record.palm_width = to_float(hand_model_constants().palm_width * hand.scale);
  record.pinch_strength = to_float(measures.pinch_strength);
  record.grip_strength = to_float(measures.grip_strength);
  record.curl_angle = to_float(measures.curl_angle);
  record.pinch_distance = to_float(measures.pinch_distance);

  const RoundedRectangle& arm = hand.forearm_slab;
  record.elbow = to_float(hand.forearm_elbow_end());
  record.wrist = to_float(hand.forearm_wrist_end());
  record.arm_width = to_float(2 * (arm.half_a.norm() + arm.radius));
  record.arm_basis << -arm.half_a.normalized(), (record.is_left ? 1 : -1) * arm.normal, -arm.half_b.normalized();
}

void fill_finger(HandSnapshot& snapshot, Frame& frame, int finger) {
  const CapsuleHand& hand = snapshot.hand;
  const Capsoodle& solid = hand.fingers[finger];
  const auto& [first, second, third] = solid.segment;
  auto& list = refresh_extended_flag(snapshot, finger) ? frame.extended_fingers : frame.other_fingers;
  FrameFinger& record = list.emplace_back();
  record.id = hand.hand_id * 10 + finger;
  record.hand_id = hand.hand_id;
  record.direction = to_float(second.axis.normalized());
  record.width = to_float(2 * solid.radius);
  record.length = to_float(second.axis.norm() + third.axis.norm() + (finger == 0 ? 0 : 0.5) * first.axis.norm());
  record.is_extended = refresh_extended_flag(snapshot, finger);
  record.joints = {to_float(hand.metacarpal_base(finger)), to_float(first.start), to_float(second.start),
                   to_float(third.start), to_float(third.end())};
  record.bone_bases = bone_bases(hand, finger);
}

void build_output(const FrameInfo& info, float frame_rate, std::vector<HandSnapshot>& hands,
                  kr::TrackingHands& result) {
  Frame frame{info.frame_id, info.timestamp, frame_rate, {}, {}, {}};
  frame.hands.reserve(hands.size());
  for (HandSnapshot& hand : hands) {
    fill_hand(hand, frame.hands.emplace_back());
    for (int finger = 0; finger < finger_count; ++finger) fill_finger(hand, frame, finger);
  }
  convert(frame, result);
}

}  // namespace zell
