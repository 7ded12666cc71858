/*
 * Converts tracking frames, sensor and pose events and camera calibrations between records and
 * protobuf messages. A frame carries hands and digits in separate lists, so reading fills all
 * hands first and then attaches each digit through its hand's id. Event readers write into structs
 * that the caller owns. A calibration travels as a kind number with JSON text, and the number
 * selects the model that is rebuilt from the text.
 */
#include "wire/conversions/ZellCProtobuf.h"

#include <algorithm>
#include <unordered_map>

#include "calibration/FisheyeCalibration.h"
#include "calibration/FlatCalibration.h"
#include "calibration/ForwardDistortionGrid.h"
#include "calibration/KbRad4.h"
#include "calibration/ZellCalibration.h"
#include "foundation/json/SaturatingCast.h"
#include "foundation/log/Logger.h"
#include "geometry/PoseTransform.h"
#include "wire/conversions/GeometryProtobuf.h"

using namespace zell::Message;

namespace {

// These numbers are the type ids of the models as well as the kinds in the message, so
// Calibration_ToPB and the switch in CalibEvent_FromPB must agree on them.
constexpr int32_t kbrad4_kind = 3, distortion_grid_kind = 4;

// --- Hands: each function and the one below it name the same fields, in the same order

void hand_to_pb(Hand& message, const ZellHand& hand) {
  message.set_id(static_cast<int32_t>(hand.id));
  message.set_reserved_word(static_cast<int32_t>(hand.flags));
  // Type 0 travels as true and every other type as false, which hand_from_pb reads back as 1.
  message.set_chirality(hand.type == 0);
  message.set_confidence(hand.confidence);
  // Microseconds become seconds: 2,500,000 travels as 2.5.
  message.set_tracked_time(static_cast<float>(hand.tracked_time) * 0.000001f);
  message.set_distance(hand.distance);
  message.set_angle(hand.angle);
  message.set_strength_a(hand.ratio_1);
  message.set_strength_b(hand.ratio_2);

  const ZellPalm& palm = hand.palm;
  Vector_ToPB(*message.mutable_palm()->mutable_position(), palm.position);
  Vector_ToPB(*message.mutable_palm()->mutable_direction(), palm.direction);
  Vector_ToPB(*message.mutable_palm()->mutable_third_position(), palm.velocity);
  Vector_ToPB(*message.mutable_palm_normal(), palm.normal);
  Vector_ToPB(*message.mutable_palm_second_position(), palm.filtered_position);
  message.set_palm_width(palm.width);

  Vector_ToPB(*message.mutable_arm_first_joint(), hand.arm.start);
  message.set_arm_width(hand.arm.width);
  Vector_ToPB(*message.mutable_arm_second_joint(), hand.arm.end);
  Rotation_ToPB(*message.mutable_arm_rotation(), hand.arm.rotation);
}

void hand_from_pb(const Hand& message, ZellHand& hand) {
  // The caller's record may hold an earlier frame. Without this reset, fields that don't travel
  // and digits that have no message would keep their old values.
  hand = {};
  hand.id = static_cast<uint32_t>(message.id());
  hand.flags = static_cast<uint32_t>(message.reserved_word());
  hand.type = message.chirality() ? 0 : 1;
  hand.confidence = message.confidence();
  // A message may hold a negative or huge time, and a plain cast of a float outside the integer's
  // range is undefined in C++.
  hand.tracked_time = zell::SaturatingCast<uint64_t>(message.tracked_time() * 1'000'000.0f);
  hand.distance = message.distance();
  hand.angle = message.angle();
  hand.ratio_1 = message.strength_a();
  hand.ratio_2 = message.strength_b();

  ZellPalm& palm = hand.palm;
  palm.position = Vector_FromPB(message.palm().position());
  palm.direction = Vector_FromPB(message.palm().direction());
  palm.velocity = Vector_FromPB(message.palm().third_position());
  palm.normal = Vector_FromPB(message.palm_normal());
  palm.filtered_position = Vector_FromPB(message.palm_second_position());
  palm.width = message.palm_width();
  // Needs the normal and the direction, so it comes after both have been read.
  palm.orientation = zell::PalmOrientation(palm.normal, palm.direction);

  hand.arm.start = Vector_FromPB(message.arm_first_joint());
  hand.arm.width = message.arm_width();
  hand.arm.end = Vector_FromPB(message.arm_second_joint());
  hand.arm.rotation = Rotation_FromPB(message.arm_rotation());
}

void digit_to_pb(Pointable& message, const ZellHand& hand, int index) {
  const ZellDigit& digit = hand.digits[index];
  // The id is just the digit's index from 0 to 4; the hand is named by its own field. place_digit
  // relies on both.
  message.set_id(index);
  message.set_hand_id(static_cast<int32_t>(hand.id));
  message.set_kind(PointableKindScope::Finger);
  message.set_extended(digit.flag != 0);
  message.set_width(digit.bones[0].width);
  // Neighbouring bones share a joint, so five points describe four bones. The starts of bones 1 to
  // 3 are not sent: the reader takes the end of the bone before.
  Vector_ToPB(*message.mutable_joint_0(), digit.bones[0].start);
  Vector_ToPB(*message.mutable_joint_1(), digit.bones[0].end);
  Vector_ToPB(*message.mutable_joint_2(), digit.bones[1].end);
  Vector_ToPB(*message.mutable_joint_3(), digit.bones[2].end);
  Vector_ToPB(*message.mutable_joint_4(), digit.bones[3].end);
  // The tip repeats joint_4 and its direction is sent as zeros. digit_from_pb reads neither.
  Vector_ToPB(*message.mutable_tip()->mutable_position(), digit.bones[3].end);
  Vector_ToPB(*message.mutable_tip()->mutable_direction(), {});
  for (const ZellBone& bone : digit.bones) Rotation_ToPB(*message.add_bone_rotations(), bone.rotation);
}

void digit_from_pb(const Pointable& message, ZellDigit& digit, int index) {
  digit.digit_index = static_cast<uint32_t>(index);
  digit.flag = message.extended();
  const Vector* joints[] = {&message.joint_0(), &message.joint_1(), &message.joint_2(), &message.joint_3(),
                            &message.joint_4()};
  // Bone i runs from joint i to joint i + 1, so bone 2 lies between joint_2 and joint_3.
  for (int i = 0; i < 4; ++i) {
    ZellBone& bone = digit.bones[i];
    bone.start = Vector_FromPB(*joints[i]);
    bone.end = Vector_FromPB(*joints[i + 1]);
    bone.width = message.width();
    // A message may bring fewer than four rotations, and reading past the end of a repeated field
    // is not allowed. Bones without one get the default quaternion; a fifth and later ones are
    // ignored.
    bone.rotation = i < message.bone_rotations_size() ? Rotation_FromPB(message.bone_rotations(i)) : ZellQuaternion{};
  }
}

using HandsById = std::unordered_map<int32_t, ZellHand*>;

// A digit that cannot be placed is left out.
void place_digit(const Pointable& message, const HandsById& hands) {
  // Only the last decimal digit of the id counts, so 3 and 73 both mean digit 3. The remainder of
  // a negative id is zero or negative, as in -13 % 10 = -3, which is why the index is tested at
  // both ends before it reaches the array.
  const int index = message.id() % 10;
  const auto hand = hands.find(message.hand_id());
  if (message.kind() != PointableKindScope::Finger || hand == hands.end() || index < 0 || index > 4) return;
  digit_from_pb(message, hand->second->digits[index], index);
}

}  // namespace

void TrackingEvent_ToPB(Frame& message, const ZellTrackingEvent& event, float device_frame_rate) {
  message.set_tracking_frame_id(static_cast<uint64_t>(event.tracking_frame_id));
  message.set_timestamp(event.timestamp);
  message.set_frame_id(static_cast<uint64_t>(event.frame_id));
  message.set_framerate(event.frame_rate);
  message.set_device_framerate(device_frame_rate);
  // Each hand adds five pointables, so two hands give ten, in the order of the hands. The array
  // must hold at least hand_count entries.
  for (uint32_t i = 0; i < event.hand_count; ++i) {
    hand_to_pb(*message.add_hands(), event.hands[i]);
    for (int digit = 0; digit < 5; ++digit) digit_to_pb(*message.add_pointables(), event.hands[i], digit);
  }
}

// Fills the caller's hands in the order of the message without checking for room, and leaves
// hand_count untouched.
void TrackingEvent_FromPB(const Frame& message, ZellTrackingEvent& event, bool has_statistics) {
  if (!has_statistics) event.statistics = nullptr;
  event.frame_id = static_cast<int64_t>(message.frame_id());
  event.timestamp = message.timestamp();
  event.tracking_frame_id = static_cast<int64_t>(message.tracking_frame_id());
  event.frame_rate = message.framerate();

  HandsById hands;
  for (int i = 0; i < message.hands_size(); ++i) {
    hand_from_pb(message.hands(i), event.hands[i]);
    // The pointers stay valid because the caller's array doesn't move while the map is in use. If
    // two hands share an id, the later one gets the digits and the earlier keeps its default ones.
    hands[message.hands(i).id()] = &event.hands[i];
  }
  for (const Pointable& digit : message.pointables()) place_digit(digit, hands);
  // Goes through the same placement as the main list. A digit that occurs in both ends up as this
  // list has it.
  for (const Pointable& digit : message.extra_pointables()) place_digit(digit, hands);

  // Without profiling in the message, the caller's statistics keep what they held before.
  if (event.statistics && message.has_profiling()) {
    const ProfilingStatistics& profiling = message.profiling();
    *event.statistics = {{profiling.value_1(), profiling.value_2(), profiling.value_3()}};
  }
}

void IMUEvent_FromPB(const IMUReading& message, ZellIMUEvent& event) {
  event.timestamp = message.timestamp();
  event.timestamp_2 = message.device_timestamp();
  event.flags = message.flags();
  event.accelerometer = Vector_FromPB(message.accelerometer());
  event.gyroscope = Vector_FromPB(message.gyroscope());
  event.temperature = message.temperature();
}

void HeadPoseEvent_FromPB(const HeadPose& message, ZellHeadPoseEvent& event) {
  event.position = Vector_FromPB(message.position());
  event.orientation = Quaternion_FromPB(message.orientation());
  event.vector_4 = Vector_FromPB(message.extra_vector_1());
  event.vector_5 = Vector_FromPB(message.extra_vector_2());
}

void FiducialEvent_FromPB(const FiducialUpdate& message, ZellFiducialPoseEvent& event) {
  event.id = static_cast<uint32_t>(message.tag_id());
  event.time = message.timestamp();
  event.value = static_cast<float>(message.pose_error());
  // Braces refuse a silent narrowing from double to float, hence the explicit casts.
  event.translation = {static_cast<float>(message.position().x()), static_cast<float>(message.position().y()),
                       static_cast<float>(message.position().z())};
  event.rotation = Quaternion_FromPB(message.orientation());
}

// Because a grid is sent with the radial-4 kind, the receiver builds a KbRad4 from it, not a
// ForwardDistortionGrid. The other models keep their own type id.
void Calibration_ToPB(Calibration& message, const zell::Calibration& calibration) {
  // The JSON form of a distortion grid is that of the radial-4 model.
  message.set_kind(calibration.type_id() == distortion_grid_kind ? kbrad4_kind : calibration.type_id());
  message.set_json(calibration.to_json().ToString({.escape_slash = false, .indented = true}));
}

// The try block spans the whole function, so an exception from the parser or from a model's
// constructor ends in a warning and null instead of reaching the caller. The handler can still use
// the parameters, but none of the locals.
std::shared_ptr<const zell::Calibration> CalibEvent_FromPB(uint32_t width, uint32_t height,
                                                           const Calibration& message) try {
  zell::JsonValue json;
  zell::JsonValue::Parse(message.json(), json);
  // The models differ in what they take: some want the size as floats, the fisheye model wants the
  // integers, and the flat one wants no size.
  const auto columns = static_cast<float>(width), rows = static_cast<float>(height);
  switch (message.kind()) {
    case 0:
      return std::make_shared<ZellCalibration>(json, columns, rows);
    case 1:
      return std::make_shared<zell::FisheyeCalibration>(json, width, height);
    case 2:
      return std::make_shared<zell::FlatCalibration>(json);
    case kbrad4_kind:
      return std::make_shared<kr::KbRad4>(json, columns, rows);
    case distortion_grid_kind:
      return std::make_shared<kr::ForwardDistortionGrid>(json, columns, rows);
    default:
      // Unlike contents that throw, an unknown kind gives null without a log line.
      return nullptr;
  }
} catch (const std::exception& error) {
  ZELL_LOG(zellc, warning, "Error deserialising calibration: {} - {}", error.what(), message.kind());
  return nullptr;
}
