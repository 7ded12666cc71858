/*
 * Sends C structures through the protobuf conversions and back, and compares the results with what
 * went in or with structures written out by hand. Tracking frames come from example_hand and are
 * compared largely as one run of floats through floats_of. Their receiving memory is filled with
 * 0xAA first, so that a compared field which the conversion leaves alone shows. The remaining
 * tests cover matrices, sensor events and camera calibrations, the last together with the messages
 * they log.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <Eigen/Geometry>
#include <cmath>
#include <cstring>

#include "calibration/ForwardDistortionGrid.h"
#include "calibration/KbRad4.h"
#include "tests/CapturedLog.h"
#include "wire/conversions/GeometryProtobuf.h"
#include "wire/conversions/ZellCProtobuf.h"

namespace {

using namespace zell::Message;
using testing::ElementsAre;

// The axis is normalized because AngleAxisf expects a unit vector; with a longer one the
// quaternion would be no rotation and could not come back from a matrix.
ZellQuaternion turned(float angle) {
  const Eigen::Quaternionf turn(Eigen::AngleAxisf(angle, Eigen::Vector3f(1, 2, 3).normalized()));
  return {turn.x(), turn.y(), turn.z(), turn.w()};
}

// A hand in which no two values are the same, as far as it survives the journey.
ZellHand example_hand(uint32_t id, uint32_t type) {
  // Values rise by 0.5 from 100 * id, so hand 7 starts at 700.5 and hand 8 at 800.5. Steps of one
  // half are exact in a float.
  float last = static_cast<float>(100 * id);
  const auto next = [&] { return last += 0.5f; };
  // Braces evaluate their elements from left to right, so the three members get consecutive values
  // with any compiler. Arguments in parentheses would have no fixed order.
  const auto vector = [&] { return ZellVector{next(), next(), next()}; };
  ZellHand hand{};
  hand.id = id;
  hand.flags = 5;
  hand.type = type;
  hand.confidence = next();
  hand.tracked_time = 1'500'000;
  hand.distance = next();
  hand.angle = next();
  hand.ratio_1 = next();
  hand.ratio_2 = next();
  hand.palm.position = vector();
  hand.palm.filtered_position = vector();
  hand.palm.velocity = vector();
  // Normal, direction and orientation get fixed values, since running ones would have lengths in
  // the hundreds instead of one.
  hand.palm.normal = {0, -1, 0};
  hand.palm.width = next();
  hand.palm.direction = {0, 0, -1};
  hand.palm.orientation = {0, 0, 0, 1};
  for (uint32_t i = 0; i < 5; ++i) {
    ZellDigit& digit = hand.digits[i];
    digit.digit_index = i;
    digit.flag = i % 2;
    ZellVector joint = vector();
    const float width = next();
    // joint carries the end of one bone over to the start of the next. All bones of a digit share
    // one width, because a Pointable has a single width for the whole digit.
    for (ZellBone& bone : digit.bones) {
      // For hands 7 and 8 this gives angles between 0.7 and 0.9 radians. A matrix cannot tell q
      // from -q; at such angles w is positive, which is the sign expected back.
      bone = {joint, vector(), width, turned(0.001f * next())};
      joint = bone.end;
    }
  }
  hand.arm = {vector(), vector(), next(), turned(1)};
  return hand;
}

std::vector<float> floats_of(const ZellHand& hand) {
  std::vector<float> floats((sizeof(ZellHand) - offsetof(ZellHand, distance)) / sizeof(float));
  // Copied as bytes, since the fields may not be aligned for a float pointer.
  std::memcpy(floats.data(), &hand.distance, floats.size() * sizeof(float));
  return floats;
}

TEST(TrackingFrames, ComeBackAsTheyWereSent) {
  ZellHand hands[] = {example_hand(7, 0), example_hand(8, 1)};
  // 1ll << 40 does not fit into 32 bits: cut to that width on the way it would come back as 0.
  ZellTrackingEvent sent{nullptr, 1ll << 40, 12345, 99, 2, hands, 90};
  Frame message;
  TrackingEvent_ToPB(message, sent, 115);
  // The device's rate is the argument 115; the event's own rate of 90 travels separately and is
  // checked below.
  EXPECT_EQ(message.device_framerate(), 115);
  EXPECT_EQ(message.pointables_size(), 10);
  EXPECT_TRUE(message.hands(0).chirality());
  // Protobuf counts a message as initialized once its required fields are set; a receiver could
  // not parse it otherwise.
  ASSERT_TRUE(message.IsInitialized());

  ZellHand room[2];
  std::memset(room, 0xAA, sizeof(room));
  ZellFrameStatistics statistics{};
  ZellTrackingEvent received{&statistics, 0, 0, 0, 2, room, 0};
  message.mutable_profiling()->set_value_2(3);
  TrackingEvent_FromPB(message, received, true);
  // As values: the fields may lie where no reference can point.
  EXPECT_EQ(+received.frame_id, +sent.frame_id);
  EXPECT_EQ(+received.timestamp, +sent.timestamp);
  EXPECT_EQ(+received.tracking_frame_id, +sent.tracking_frame_id);
  EXPECT_EQ(received.frame_rate, sent.frame_rate);
  // The fields of the message count from one and the array from zero, so value_2 arrives in
  // values[1].
  EXPECT_EQ(statistics.values[1], 3);
  for (int i = 0; i < 2; ++i) {
    EXPECT_EQ(room[i].id, hands[i].id);
    EXPECT_EQ(room[i].flags, 5u);
    EXPECT_EQ(room[i].type, hands[i].type);
    EXPECT_EQ(room[i].confidence, hands[i].confidence);
    EXPECT_EQ(+room[i].tracked_time, 1'500'000u);
    // Near 700 neighbouring floats are about 6e-5 apart, so a tolerance of 1e-5 demands such
    // values exactly. It gives way only for small ones such as the rotations, which are rounded on
    // their way through a matrix.
    EXPECT_THAT(floats_of(room[i]), testing::Pointwise(testing::FloatNear(1e-5f), floats_of(hands[i])));
  }

  // The message still carries statistics; with false the pointer set before must be cleared.
  TrackingEvent_FromPB(message, received, false);
  EXPECT_FALSE(received.statistics);
}

TEST(TrackingFrames, DigitsThatFitNowhereAreLeftOut) {
  Frame message;
  for (const int id : {4, 4, 5}) message.add_hands()->set_id(id);  // the second hand 4 gets the digits
  const auto add = [&](int id, int hand, float width) {
    Pointable* digit = message.add_pointables();
    digit->set_id(id);
    digit->set_hand_id(hand);
    digit->set_width(width);
    digit->set_kind(PointableKindScope::Finger);
    return digit;
  };
  // The digit is the remainder of the id by ten: 13 means digit 3, 11 digit 1 and -10 digit 0. Ids
  // 7 and -1 leave no index from 0 to 4, hand 6 does not exist, and a tool or a pointable without
  // a kind is no finger.
  Rotation_ToPB(*add(13, 4, 1)->add_bone_rotations(), turned(1));
  add(7, 4, 2);
  add(-1, 4, 3);
  add(2, 6, 4);
  add(2, 4, 5)->set_kind(PointableKindScope::Tool);
  add(2, 4, 6)->clear_kind();
  add(-10, 5, 7);
  add(11, 5, 8);
  *message.add_extra_pointables() = message.pointables(message.pointables_size() - 1);
  message.mutable_extra_pointables(0)->set_width(9);  // comes later, so it stays

  ZellHand hands[3];
  std::memset(hands, 0xAA, sizeof(hands));
  ZellTrackingEvent event{nullptr, 0, 0, 0, 3, hands, 0};
  TrackingEvent_FromPB(message, event, false);
  // Each width was given to one pointable only, so it tells which of them ended up in which digit;
  // 0 means that none did.
  const auto widths = [&](int hand) {
    std::vector<float> all;
    for (const ZellDigit& digit : hands[hand].digits) all.push_back(digit.bones[3].width);
    return all;
  };
  EXPECT_THAT(widths(0), ElementsAre(0, 0, 0, 0, 0));
  EXPECT_THAT(widths(1), ElementsAre(0, 0, 0, 1, 0));
  EXPECT_THAT(widths(2), ElementsAre(7, 9, 0, 0, 0));
  // One rotation came; the others are not read from thin air.
  EXPECT_NEAR(hands[1].digits[3].bones[0].rotation.w, std::cos(0.5f), 1e-6);
  // Missing rotations become all zeros and not the identity, whose w would be 1.
  EXPECT_EQ(hands[1].digits[3].bones[1].rotation.w, 0);
}

TEST(Geometry, MatricesTravelColumnByColumn) {
  // A quarter turn about z takes x to y and y to -x.
  MatrixD message;
  Rotation_ToPB(message, {0, 0, std::sqrt(0.5f), std::sqrt(0.5f)});
  EXPECT_NEAR(message.column_1().y(), 1, 1e-6);
  EXPECT_NEAR(message.column_2().x(), -1, 1e-6);
  EXPECT_NEAR(message.column_3().z(), 1, 1e-6);

  // A half turn has no positive trace; a mirrored matrix is read with its first column turned round.
  for (const double sign : {1, -1}) {
    message.mutable_column_1()->set_x(sign);
    message.mutable_column_1()->set_y(0);
    message.mutable_column_2()->set_x(0);
    message.mutable_column_2()->set_y(-1);
    message.mutable_column_3()->set_z(-1);
    const ZellQuaternion rotation = Rotation_FromPB(message);
    EXPECT_NEAR(rotation.x, 1, 1e-6) << sign;
    EXPECT_NEAR(rotation.w, 0, 1e-6) << sign;
  }

  zell::Matrix4f transform;
  // Eigen's comma fills row by row, so the columns are 1 2 3, 4 5 6 and 7 8 9, and the translation
  // is 10 11 12. Integers this small survive exactly, hence the plain equality at the end.
  transform << 1, 4, 7, 10, 2, 5, 8, 11, 3, 6, 9, 12, 0, 0, 0, 1;
  Vector translation;
  TransformToPB(translation, message, transform);
  EXPECT_EQ(translation.z(), 12);
  EXPECT_EQ(message.column_2().z(), 6);
  EXPECT_EQ(TransformFromPB(translation, message), transform);
}

TEST(SensorEvents, AreFilledFromTheirFields) {
  IMUReading imu;
  imu.set_timestamp(1);
  imu.set_device_timestamp(2);
  imu.mutable_accelerometer()->set_y(3);
  imu.mutable_gyroscope()->set_z(4);
  imu.set_temperature(5);
  ZellIMUEvent imu_event;
  IMUEvent_FromPB(imu, imu_event);
  const ZellIMUEvent expected_imu{1, 2, 0, {0, 3, 0}, {0, 0, 4}, 5};
  // Comparing bytes includes the third field, for which nothing was set in the message: it has to
  // be written as 0, as imu_event was declared without an initializer.
  EXPECT_EQ(std::memcmp(&imu_event, &expected_imu, sizeof(expected_imu)), 0);

  HeadPose pose;
  pose.mutable_position()->set_x(1);
  pose.mutable_orientation()->set_w(2);
  pose.mutable_extra_vector_1()->set_x(3);
  pose.mutable_extra_vector_2()->set_x(4);
  // The time is filled in beforehand and must still be 9 after the conversion, which leaves it
  // alone.
  ZellHeadPoseEvent pose_event{.time = 9, .position = {}, .orientation = {}, .vector_4 = {}, .vector_5 = {}};
  HeadPoseEvent_FromPB(pose, pose_event);
  const ZellHeadPoseEvent expected_pose{9, {1, 0, 0}, {0, 0, 0, 2}, {3, 0, 0}, {4, 0, 0}};
  EXPECT_EQ(std::memcmp(&pose_event, &expected_pose, sizeof(expected_pose)), 0);

  FiducialUpdate fiducial;
  fiducial.set_tag_id(1);
  fiducial.set_timestamp(2);
  // One half is exact in both double and float, so the comparison of bytes below holds.
  fiducial.set_pose_error(0.5);
  fiducial.mutable_position()->set_z(3);
  fiducial.mutable_orientation()->set_x(4);
  ZellFiducialPoseEvent fiducial_event{};
  FiducialEvent_FromPB(fiducial, fiducial_event);
  const ZellFiducialPoseEvent expected_fiducial{1, {}, 2, 0.5f, {0, 0, 3}, {4, 0, 0, 0}};
  EXPECT_EQ(std::memcmp(&fiducial_event, &expected_fiducial, sizeof(expected_fiducial)), 0);
}

TEST(Calibrations, TravelAsJsonAndBadOnesGiveNone) {
  kr::KbRad4::Camera camera;
  camera.fx = camera.fy = 200;
  camera.cx = 320;
  camera.cy = 240;
  camera.width = 640;
  camera.height = 480;
  kr::KbRad4::Camera right = camera;
  // Only the right camera is shifted, which gives the pair a baseline to compare after the
  // journey.
  right.tx = -0.064f;
  const kr::KbRad4 calibration({camera, right});
  Calibration message;
  Calibration_ToPB(message, calibration);
  EXPECT_EQ(message.kind(), 3);
  EXPECT_THAT(message.json(), testing::HasSubstr("\n"));
  const auto received = CalibEvent_FromPB(640, 480, message);
  ASSERT_TRUE(received);
  EXPECT_EQ(received->type_id(), 3);
  EXPECT_EQ(received->get_baseline_um(), calibration.get_baseline_um());

  Calibration grid;
  Calibration_ToPB(grid, kr::ForwardDistortionGrid(std::vector<zell::Matrix4f>{}));
  // An empty distortion grid is sent as kind 3 too, so the kind does not tell the two classes
  // apart.
  EXPECT_EQ(grid.kind(), 3);

  CapturedLog log;
  message.set_kind(7);
  EXPECT_FALSE(CalibEvent_FromPB(640, 480, message));
  for (const int kind : {0, 1, 2, 3, 4}) {
    message.set_kind(kind);
    message.set_json("{");
    EXPECT_FALSE(CalibEvent_FromPB(640, 480, message)) << kind;
  }
  const auto messages = log.messages();
  // Six refused calls leave five messages, and the last one is about kind 4.
  ASSERT_EQ(messages.size(), 5u);
  EXPECT_EQ(messages[4], "Error deserialising calibration: not supported - 4");
}

}  // namespace
