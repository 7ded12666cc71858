// Frames between frames.
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "client/ApiException.h"
#include "client/frames/DeviceFrameStore.h"
#include "client/frames/FrameInterpolation.h"
#include "client/frames/TrackingFrameBuffer.h"
#include "wire/conversions/ZellCProtobuf.h"

namespace {

using zell::DeviceFrameStore;
using zell::TrackingFrameSize;

// Feeds small hand-made tracking frames into a DeviceFrameStore and checks which frame, or which
// blend of two, comes back for a given time. Frames go in through `add` as protobuf messages and
// come out through `at` as a native event with its hands behind it in one buffer. The store and
// the clock correction live in the fixture, so each test starts empty and with a correction that
// has seen no update. The last three tests leave the store out and call InterpolateHand directly
// with factors inside and beyond the range from 0 to 1.
ZellHand hand(uint32_t id, float x) {
  ZellHand hand{};
  hand.id = id;
  hand.palm.position = {x, 0, 0};
  hand.palm.normal = {0, -1, 0};
  hand.palm.direction = {0, 0, -1};
  return hand;
}

// The hands are taken by value so that the pointer in the event stays valid until the message is
// filled. The frame id equals the time, which lets a test tell from the id which frame an answer
// was based on.
zell::Message::Frame frame(int64_t time, std::vector<ZellHand> hands) {
  ZellTrackingEvent event{};
  event.timestamp = time;
  event.frame_id = time;
  event.hand_count = static_cast<uint32_t>(hands.size());
  event.hands = hands.data();
  zell::Message::Frame message;
  TrackingEvent_ToPB(message, event, 0);
  return message;
}

// Only api_exception is turned into a result; any other exception leaves the helper and fails the
// test.
eZellResult result_of(const auto& call) {
  try {
    call();
    return eZellResult_Success;
  } catch (const zell::api_exception& failure) {
    return failure.result();
  }
}

// The store puts the hands directly behind the event, so the two members must stay adjacent and in
// this order. There is room for two hands, and a test that asks for more needs a larger array.
struct Buffer {
  ZellTrackingEvent event;
  ZellHand hands[2];
};

class FrameStore : public testing::Test {
 protected:
  void add(int64_t time, std::vector<ZellHand> hands) { store.Add(frame(time, std::move(hands)), clock); }
  Buffer at(int64_t time) {
    Buffer buffer;
    store.InterpolateFrame(time, &buffer.event, sizeof buffer);
    return buffer;
  }

  zell::TimestampCorrection clock;
  // This is how far past the newest frame a time may lie: with the newest at 2000, 302'000 is
  // still answered and 302'001 is not.
  DeviceFrameStore store{300'000};
};

TEST_F(FrameStore, MovesHandsBetweenFramesAndBeyondTheLast) {
  add(1000, {hand(7, 10)});
  add(3000, {hand(7, 30)});
  // Time 1500 is a quarter of the way, 10 + 0.25 * 20 = 15, and 4000 carries the same motion on
  // with a factor of 1.5 to 40.
  const std::pair<int64_t, float> positions[] = {{1000, 10}, {1500, 15}, {2000, 20}, {3000, 30}, {4000, 40}};
  for (const auto& [time, x] : positions) {
    const Buffer buffer = at(time);
    // The braces here and the unary plus below copy the member, because gtest takes its arguments
    // by reference and a packed field cannot be bound to one.
    EXPECT_EQ(int64_t{buffer.event.timestamp}, time);
    EXPECT_FLOAT_EQ(buffer.hands[0].palm.position.x, x) << time;
    EXPECT_EQ(+buffer.event.hands, buffer.hands + 0);
  }
  // The id comes from the nearer frame, and at the exact middle, 2000, the later one wins.
  EXPECT_EQ(int64_t{at(1999).event.frame_id}, 1000);
  EXPECT_EQ(int64_t{at(2000).event.frame_id}, 3000);
}

TEST_F(FrameStore, GivesTheFrameItselfWhenThereIsNoOther) {
  add(1000, {hand(7, 10)});
  EXPECT_FLOAT_EQ(at(1000).hands[0].palm.position.x, 10);
  // One frame gives no motion to carry on, so the hand stays at 10 even 199'000 later.
  EXPECT_FLOAT_EQ(at(200'000).hands[0].palm.position.x, 10);
}

TEST_F(FrameStore, RefusesTimesWithoutFrames) {
  const auto size_at = [this](int64_t time) { return result_of([&] { store.GetFrameSize(time); }); };
  EXPECT_EQ(size_at(0), eZellResult_NoFrameForTime);
  add(1000, {});
  add(2000, {});
  // The extreme values make sure that comparing times does not overflow and land on the wrong
  // side.
  const std::pair<int64_t, eZellResult> results[] = {
      {999, eZellResult_FrameTooOld},       {1000, eZellResult_Success},
      {302'000, eZellResult_Success},       {302'001, eZellResult_NoFrameForTime},
      {INT64_MIN, eZellResult_FrameTooOld}, {INT64_MAX, eZellResult_NoFrameForTime}};
  for (const auto& [time, result] : results) EXPECT_EQ(size_at(time), result) << time;
}

TEST_F(FrameStore, HasTheHandsOfTheLaterFrame) {
  add(1000, {hand(1, 0), hand(2, 10)});
  add(2000, {hand(2, 20), hand(3, 5)});
  // Hands are matched by id and not by place: hand 2 goes from index 1 to index 0 and is halfway
  // between 10 and 20. Hand 3 has no earlier position and keeps its 5, while hand 1 is gone.
  const Buffer buffer = at(1500);
  ASSERT_EQ(buffer.event.hand_count, 2u);
  EXPECT_EQ(buffer.hands[0].id, 2u);
  EXPECT_FLOAT_EQ(buffer.hands[0].palm.position.x, 15);
  EXPECT_EQ(buffer.hands[1].id, 3u);
  EXPECT_FLOAT_EQ(buffer.hands[1].palm.position.x, 5);
}

TEST_F(FrameStore, LeavesABufferAloneThatIsTooSmall) {
  add(1000, {hand(1, 0)});
  EXPECT_EQ(store.GetFrameSize(1000), 48u + 1084u);
  Buffer buffer{};
  const auto interpolate = [&](uint64_t size) {
    return result_of([&] { store.InterpolateFrame(1000, &buffer.event, size); });
  };
  // One byte too few must be noticed before anything is written, so the pointer is still null
  // afterwards.
  EXPECT_EQ(interpolate(TrackingFrameSize(1) - 1), eZellResult_BufferTooSmall);
  EXPECT_EQ(+buffer.event.hands, nullptr);
  EXPECT_EQ(interpolate(TrackingFrameSize(1)), eZellResult_Success);
}

TEST_F(FrameStore, KeepsTheLatestHundredInTheOrderOfTheirTimes) {
  // Times 101 down to 2 make exactly one hundred frames, added newest first. Adding 102 must then
  // push out time 2, the oldest by time although it was the last to arrive.
  for (int64_t time = 101; time > 1; --time) add(time, {});
  EXPECT_EQ(result_of([&] { store.GetFrameSize(2); }), eZellResult_Success);
  add(102, {});
  EXPECT_EQ(result_of([&] { store.GetFrameSize(2); }), eZellResult_FrameTooOld);
  EXPECT_EQ(result_of([&] { store.GetFrameSize(3); }), eZellResult_Success);
}

TEST_F(FrameStore, CarriesHandsFromTheSourceTimeToTheTargetTime) {
  add(1000, {hand(1, 0)});
  add(2000, {hand(1, 50)});
  add(3000, {hand(1, 100)});
  add(4000, {hand(1, 400)});
  Buffer buffer;
  store.InterpolateFrameFromTime(3500, 1000, &buffer.event, sizeof buffer);
  EXPECT_EQ(int64_t{buffer.event.timestamp}, 3500);
  // The hand starts from its place at 1000 and heads for the frame at 4000, so the factor is 2500
  // / 3000 and x is 333.3. Plain interpolation at 3500 would give 250.
  EXPECT_NEAR(buffer.hands[0].palm.position.x, 400 * 2.5 / 3, 0.001);
}

TEST_F(FrameStore, StoresLocalTimesAndHandsOutStatistics) {
  // After this update the correction adds 1000, so the frame of time 500 must be asked for as
  // 1500.
  clock.Update(1000, 0);
  zell::Message::Frame message = frame(500, {});
  message.mutable_profiling()->set_value_1(1);
  message.mutable_profiling()->set_value_2(2);
  message.mutable_profiling()->set_value_3(3);
  const ZellTrackingEvent event = store.Add(message, clock);
  EXPECT_EQ(int64_t{event.timestamp}, 1500);
  ASSERT_NE(+event.statistics, nullptr);
  EXPECT_EQ(event.statistics->values[2], 3);
  // The interpolated event points to the same statistics as the stored one.
  EXPECT_EQ(+at(1500).event.statistics, +event.statistics);
  EXPECT_EQ(+store.Add(frame(600, {}), clock).statistics, nullptr);
}

TEST(InterpolateHand, KeepsValuesInTheirRanges) {
  ZellHand a = hand(1, 0), b = hand(1, 0);
  b.confidence = b.ratio_1 = b.ratio_2 = 0.9f;
  b.angle = 3;
  a.distance = 10;
  a.tracked_time = 5000;  // the tracker began anew
  // A factor of 2 would give a confidence of 1.8, an angle of 6, a distance of -10 and a tracked
  // time of -5000, which would wrap around in an unsigned field. Each must stop at its limit.
  const ZellHand ahead = zell::InterpolateHand(a, b, 2);
  EXPECT_EQ(ahead.confidence, 1);
  EXPECT_EQ(ahead.ratio_1, 1);
  EXPECT_EQ(ahead.ratio_2, 1);
  EXPECT_FLOAT_EQ(ahead.angle, 3.1415927f);
  EXPECT_EQ(ahead.distance, 0);
  EXPECT_EQ(uint64_t{ahead.tracked_time}, 0u);
}

TEST(InterpolateHand, TurnsTheShortWayAndNeverGivesNaN) {
  const float half = std::sqrt(0.5f);
  ZellHand a = hand(1, 0), b = hand(1, 0);
  a.palm.orientation = {0, 0, 0, 1};
  // Both signs are negative, which is the same rotation as with both positive. Blending without
  // turning the sign round would take the long way.
  b.palm.orientation = {0, 0, -half, -half};  // a quarter turn
  b.palm.normal = {0, 1, 0};                  // opposite: there is no middle
  const ZellPalm palm = zell::InterpolateHand(a, b, 0.5f).palm;
  EXPECT_NEAR(palm.orientation.z, std::sin(M_PI / 8), 1e-6);
  EXPECT_NEAR(palm.orientation.w, std::cos(M_PI / 8), 1e-6);
  // The two normals cancel out at 0.5 and leave nothing to normalise, so the one of the second
  // hand is taken.
  EXPECT_EQ(palm.normal.y, 1);
  EXPECT_EQ(zell::InterpolateHand(a, b, 0.5f).arm.rotation.w, 0);  // both are zero
}

TEST(InterpolateHand, HoldsFingersBackWhenThePalmIsCarriedOn) {
  ZellHand a = hand(1, 0), b = hand(1, 100);
  b.digits[0].bones[0].end.x = 110;  // 100 with the palm, 10 on its own
  // The second number is the part of the finger's own 10 that is added to the palm's motion. From
  // factor 1 to 2 it grows by only 0.5 while the palm moves a full step, so at 2 the bone ends at
  // 200 + 14.6827.
  const std::pair<float, float> own_share[] = {{0, -0.00062f}, {0.5f, 0.49546f}, {1, 0.96827f}, {2, 1.46827f}};
  for (const auto& [factor, share] : own_share)
    EXPECT_NEAR(zell::InterpolateHand(a, b, factor).digits[0].bones[0].end.x, 100 * factor + 10 * share, 0.001);
}

}  // namespace
