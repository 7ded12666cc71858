/*
 * Checks that a hand frame keeps pointing at its own storage through copies and moves, that the
 * plain records compare by their bits, and that a calibration applies a separate 3x4 transform to
 * each sensor.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "data/HandRecords.h"
#include "data/ImuSample.h"

TEST(TrackingHands, CopiesAndMovesOwnTheirHands) {
  kr::TrackingHands original;
  original.frame_id = 7;
  original.hand_count = 1;
  original.blocks[0].id = 42;
  original.joints[1] = {{1, 2, 3}};

  std::vector<kr::TrackingHands> hands{original};
  // The argument lies in the vector that is growing, so its content must be moved out before the
  // old storage goes. The next two lines use copy assignment and, in the erase, move assignment.
  hands.push_back(std::move(hands[0]));
  hands[0] = hands[1];
  hands.erase(hands.begin());
  original.blocks[0].id = 0;

  // The pointer must follow the blocks of this very object, not those of the object it was copied
  // or moved from.
  EXPECT_TRUE(hands[0].hands == hands[0].blocks.data());
  EXPECT_EQ(hands[0].frame_id, 7);
  EXPECT_EQ(hands[0].hands[0].id, 42u);
  EXPECT_EQ(hands[0].joints[1].at(0), (ZellVector{1, 2, 3}));
}

TEST(Records, CompareBitForBit) {
  EXPECT_NE((ZellVector{0, 0, 0}), (ZellVector{0, 0, -0.f}));
  // A comparison of floats would call 0 and -0 equal and NaN unequal to itself; here both turn
  // round.
  EXPECT_EQ((ZellQuaternion{0, NAN, 0, 1}), (ZellQuaternion{0, NAN, 0, 1}));
  ZellHeadPoseEvent pose{}, other{};
  EXPECT_EQ(pose, other);
  other.vector_5.z = 1;
  EXPECT_NE(pose, other);
}

TEST(ImuCalibration, EachSensorHasItsOwnTransform) {
  // Columns; the last is the offset.
  const zell::ImuCalibration calibration{{1, 0, 0, 0, 1, 0, 0, 0, 1, 10, 20, 30}, {0, 2, 0, 0, 0, 2, 2, 0, 0, 0, 0, 1}};
  EXPECT_EQ(TransformPoint3x4(calibration, zell::ImuSensor::Accelerometer, {1, 2, 3}), (ZellVector{11, 22, 33}));
  // The columns are (0,2,0), (0,0,2), (2,0,0) and the offset (0,0,1): 1*(0,2,0) + 2*(0,0,2) +
  // 3*(2,0,0) + (0,0,1) = (6,2,5).
  EXPECT_EQ(TransformPoint3x4(calibration, zell::ImuSensor::Gyroscope, {1, 2, 3}), (ZellVector{6, 2, 5}));
}
