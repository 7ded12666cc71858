// Hands and poses in another coordinate system.
#include "geometry/PoseTransform.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

namespace zell {
namespace {

using Eigen::Vector3f;

Vector3f V(const ZellVector& v) {
  return {v.x, v.y, v.z};
}

// Eigen's constructor takes w first, while the record keeps it last. Comparing rotations as
// matrices also makes a quaternion equal to its negative.
Eigen::Matrix3f R(const ZellQuaternion& q) {
  return Eigen::Quaternionf(q.w, q.x, q.y, q.z).toRotationMatrix();
}

ZellVector Record(const Vector3f& v) {
  return {v.x(), v.y(), v.z()};
}

// Makes random hands for the tests. GoogleTest builds a new fixture for each test, so each starts
// again from the same seed and does not depend on which others ran.
class PoseTransforms : public testing::Test {
 protected:
  Vector3f random_point() {
    std::uniform_real_distribution<float> millimetres(-300, 300);
    return {millimetres(random_), millimetres(random_), millimetres(random_)};
  }
  // Four normally distributed numbers, scaled to length 1, favour no direction, so all rotations
  // are equally likely.
  Eigen::Quaternionf random_rotation() {
    std::normal_distribution<float> any;
    return Eigen::Quaternionf(any(random_), any(random_), any(random_), any(random_)).normalized();
  }
  ZellBone random_bone() {
    const Eigen::Quaternionf q = random_rotation();
    return {Record(random_point()), Record(random_point()), 12, {q.x(), q.y(), q.z(), q.w()}};
  }
  ZellHand random_hand() {
    ZellHand hand{};
    // Two columns of a rotation matrix are perpendicular unit vectors, as the palm's normal and
    // direction need to be.
    const Eigen::Matrix3f axes = random_rotation().toRotationMatrix();
    hand.palm = {Record(random_point()),
                 Record(random_point()),
                 Record(random_point()),
                 Record(axes.col(0)),
                 80,
                 Record(axes.col(1)),
                 {}};
    // Computed only once normal and direction are filled in, so the three agree before the
    // transform and can be checked separately after it.
    hand.palm.orientation = PalmOrientation(hand.palm.normal, hand.palm.direction);
    for (ZellDigit& digit : hand.digits)
      for (ZellBone& bone : digit.bones) bone = random_bone();
    hand.arm = random_bone();
    return hand;
  }

  std::mt19937 random_{7};
};

TEST_F(PoseTransforms, MoveTurnAndGrowWholeHands) {
  for (const float scale : {1.0f, 1.1f, 2.0f})
    for (int turn = 0; turn < 50; ++turn) {
      const Eigen::Matrix3f rotation = random_rotation().toRotationMatrix();
      const Vector3f translation = random_point();
      Matrix4f matrix = Matrix4f::Identity();
      // Builds a rigid transform: rotation top left, translation in the last column, and the
      // identity's bottom row left as it is.
      matrix.topLeftCorner<3, 3>() = rotation;
      matrix.topRightCorner<3, 1>() = translation;

      const ZellHand before[] = {random_hand(), random_hand()};
      // The transform works in place, so a copy is changed and the originals stay for comparison.
      ZellHand after[] = {before[0], before[1]};
      PoseTransform(matrix).TransformHands(after, 2, scale);

      // The scale applies after the move and so stretches the translation too: with no turn, a
      // point at x = 1 moved by 10 at scale 2 ends at 22, not 12. The allowed error grows with the
      // scale as well.
      const auto expect_point = [&](const ZellVector& is, const ZellVector& was) {
        EXPECT_LE((V(is) - scale * (rotation * V(was) + translation)).norm(), 1e-3f * scale);
      };
      const auto expect_rotation = [&](const ZellQuaternion& is, const ZellQuaternion& was) {
        EXPECT_LE((R(is) - rotation * R(was)).cwiseAbs().maxCoeff(), 1e-5f);
      };
      const auto expect_bone = [&](const ZellBone& is, const ZellBone& was) {
        expect_point(is.start, was.start);
        expect_point(is.end, was.end);
        expect_rotation(is.rotation, was.rotation);
        EXPECT_FLOAT_EQ(is.width, scale * was.width);
      };
      for (int hand = 0; hand < 2; ++hand) {
        const ZellPalm &is = after[hand].palm, &was = before[hand].palm;
        expect_point(is.position, was.position);
        expect_point(is.filtered_position, was.filtered_position);
        // A velocity is a difference of points, so it turns and scales but ignores the
        // translation. Normal and direction only turn and must keep length 1, which is why no
        // scale appears in their checks.
        EXPECT_LE((V(is.velocity) - scale * (rotation * V(was.velocity))).norm(), 1e-3f * scale);
        EXPECT_LE((V(is.normal) - rotation * V(was.normal)).norm(), 1e-5f);
        EXPECT_LE((V(is.direction) - rotation * V(was.direction)).norm(), 1e-5f);
        expect_rotation(is.orientation, was.orientation);
        EXPECT_FLOAT_EQ(is.width, scale * was.width);
        expect_bone(after[hand].arm, before[hand].arm);
        for (int digit = 0; digit < 5; ++digit)
          for (int bone = 0; bone < 4; ++bone)
            expect_bone(after[hand].digits[digit].bones[bone], before[hand].digits[digit].bones[bone]);
      }
    }
}

TEST_F(PoseTransforms, KeepEveryBitWithoutAChange) {
  ZellHand hands[] = {random_hand(), random_hand()};
  // Not a unit quaternion, so normalising it or deriving it again from normal and direction would
  // show. Without a change the hand must not be touched at all.
  hands[0].palm.orientation = {9, 9, 9, 9};
  ZellHand before[2];
  // Copied as raw bytes because memcmp also compares padding, which an assignment need not carry
  // over.
  std::memcpy(before, hands, sizeof hands);
  PoseTransform().TransformHands(hands, 2);
  EXPECT_EQ(std::memcmp(before, hands, sizeof hands), 0);

  Matrix4f moved = Matrix4f::Identity();
  moved(0, 3) = 10;
  // A count of 1 limits the work to the first hand; the second must stay the same bit for bit.
  PoseTransform(moved).TransformHands(hands, 1);
  EXPECT_NE(hands[0].palm.position.x, before[0].palm.position.x);
  EXPECT_EQ(std::memcmp(&before[1], &hands[1], sizeof(ZellHand)), 0);
}

}  // namespace
}  // namespace zell
