// The filters find the velocity behind measured places, and know how sure they are.
#include <gtest/gtest.h>

#include "tests/tracking/hand_tracker/HandScenes.h"
#include "tracking/hand_tracker/NonRigidKalman.h"

namespace zell {
namespace {

using Eigen::Matrix3d;
using Eigen::Vector3d;

// The type parameter carries only a number, the count of axes, so the same test runs in one, two
// and three dimensions.
template <typename N>
class PositionFilter : public testing::Test {};
using Axes =
    testing::Types<std::integral_constant<int, 1>, std::integral_constant<int, 2>, std::integral_constant<int, 3>>;
TYPED_TEST_SUITE(PositionFilter, Axes);

TYPED_TEST(PositionFilter, LearnsAVelocityAndForgetsIt) {
  using Filter = PositionKalman<TypeParam::value>;
  // A different speed for each axis, so that mixed-up axes would show: 100, 200, 300 for three
  // axes, and 300 alone for one.
  const typename Filter::Vector velocity = Filter::Vector::LinSpaced(100, 300);
  const typename Filter::Matrix noise = Filter::Matrix::Identity();
  Filter filter;
  filter.Reset(Filter::Vector::Zero(), 0);
  EXPECT_NEAR(filter.PositionCovariance()(0, 0), 1e6 * 333.333, 1e-3);
  // A hundred frames of 10 ms, ending at time 1. The filter is first brought to the time of the
  // measurement and only then corrected, and it is never told the velocity.
  for (int frame = 1; frame <= 100; ++frame) {
    filter.PredictTo(0.01 * frame);
    filter.UpdatePosition(0.01 * frame * velocity, noise);
  }
  EXPECT_TRUE(filter.Velocity().isApprox(velocity, 1e-3)) << filter.Velocity();
  // One second past the last measurement, so this holds only if the velocity was learnt.
  EXPECT_TRUE(filter.PositionAt(2).isApprox(2 * velocity, 1e-3));
  EXPECT_NEAR(filter.MahalanobisDistance(filter.Position()), 0, 1e-12);

  // The position has to be kept before the transform replaces it.
  const typename Filter::Vector offset = Filter::Vector::Constant(5), before = filter.Position();
  filter.Transform(-Filter::Matrix::Identity(), offset);
  EXPECT_TRUE(filter.Position().isApprox(offset - before));
  // A velocity turns with the frame, but the offset must not enter into it.
  EXPECT_TRUE(filter.Velocity().isApprox(-velocity, 1e-3));

  // The time goes from 1 to 2 here, and the speed falls from 300 or more to below 1.
  filter.DampVelocity(2, 0.001);
  const double damped = filter.Velocity().norm();
  EXPECT_LT(damped, 1);
  filter.DampVelocity(2, 0.001);
  EXPECT_EQ(filter.Velocity().norm(), damped) << "once for one time";
}

// The body turns at about 2.3 radians per second for two seconds, 4.6 in all. It thus passes the
// half turn where a rotation vector becomes ambiguous, and the filter must follow without a jump.
TEST(RigidFilter, LearnsHowABodyTurnsAndMoves) {
  const Vector3d turning(0.5, -1, 2), moving(100, 0, -50);
  const auto rotation = [&](double time) { return Matrix3d(RotationVectorToMatrix<double>(time * turning)); };
  const RigidKalman::Matrix6 noise = 1e-4 * RigidKalman::Matrix6::Identity();
  RigidKalman filter;
  filter.Init({2, 1, 5}, 50000, 10000, 0.75, 10, 0);
  filter.Reset(Vector3d::Zero(), Matrix3d::Identity(), 0);
  // The first three settings scale the initial variance about each axis, so they must come out on
  // the diagonal in the same order.
  EXPECT_TRUE(filter.OrientationCovariance().isApprox(Vector3d(2, 1, 5).asDiagonal() * Matrix3d::Identity() * 333.333));
  for (int frame = 1; frame <= 200; ++frame) {
    const double time = 0.01 * frame;
    // Each frame needs the steps in this order: predict to the time of the measurement, correct
    // with it, then project the orientation covariance that the correction changed.
    filter.PredictTo(time);
    filter.UpdatePose(time * moving, rotation(time), noise);
    filter.ProjectOrientationCovariance();
  }
  EXPECT_TRUE(filter.AngularVelocity().isApprox(turning, 1e-2)) << filter.AngularVelocity();
  EXPECT_TRUE(filter.LinearVelocity().isApprox(moving, 1e-2));
  // A tenth of a second ahead of the last measurement.
  EXPECT_TRUE(filter.RotationAt(2.1).isApprox(rotation(2.1), 1e-2));

  // Seen from a frame that is turned, the body still does the same.
  const Matrix3d turn = RotationVectorToMatrix<double>({1, 2, 3});
  const Vector3d place = filter.Position();
  filter.Transform(turn, {1, 1, 1});
  EXPECT_TRUE(filter.Position().isApprox(turn * place + Vector3d(1, 1, 1)));
  // Measured against the true rotation at time 2, not the filter's own, hence the wider tolerance
  // than for the position.
  EXPECT_TRUE(filter.RotationMatrix().isApprox(turn * rotation(2), 1e-2));

  filter.DampVelocity(3, 1e-4);
  EXPECT_LT(filter.AngularVelocity().norm() + filter.LinearVelocity().norm(), 0.1);
  const double variance = filter.Covariance()(5, 5);
  filter.InflateCovariance(2);
  // Doubling is exact in floating point, so the values can be compared for equality.
  EXPECT_EQ(filter.Covariance()(5, 5), 2 * variance);
}

// The joints are given and returned in world coordinates, while the filter moves them together
// with the hand's pose.
TEST(HandFilter, CarriesTheJointsWithTheHand) {
  const CapsuleHand hand = left_hand();
  const JointSet joints = HandMeasurementPoints(hand);
  NonRigidKalman<28> filter({2, 1, 5}, 50000, 10000, 10000, 0.75, 10000, 0);
  filter.Reset(hand.translation, hand.rotation, joints, 0);
  const auto expect_joints = [&](const Matrix3d& turn, const Vector3d& offset, const char* what) {
    JointSet found;
    filter.JointPositions(found);
    for (size_t i = 0; i < joints.size(); ++i)
      EXPECT_LT((found[i].cast<double>() - turn * joints[i].cast<double>() - offset).norm(), 0.01) << what << i;
  };
  expect_joints(Matrix3d::Identity(), Vector3d::Zero(), "after the reset");

  // Residuals are taken against the joints that the filter holds. Right after the reset these are
  // the same joints, so nothing may be left over, and the way back must restore the places.
  JointSet residuals = joints;
  filter.WorldToJointResiduals(residuals);
  EXPECT_LT(residuals[5].norm(), 1e-3);
  filter.JointsToWorld(residuals);
  EXPECT_LT((residuals[5] - joints[5]).norm(), 1e-3);
  Transform3x4<float> frame = SimilarityTransform<float>({1, 2, 3}, Eigen::Matrix3f::Identity(), 1);
  filter.JointFrameToWorld(3, frame);
  filter.WorldToJointFrame(3, frame);
  EXPECT_LT((frame.col(3) - Eigen::Vector3f(1, 2, 3)).norm(), 1e-3);

  const Matrix3d turn = RotationVectorToMatrix<double>({0, 0.5, 0});
  const Vector3d offset(10, 20, 30);
  filter.Transform(turn, offset);
  expect_joints(turn, offset, "in another frame");

  // The filter now sits in the other frame, while the measurements still come from the old one.
  // Four updates with a very small pose noise must pull it all the way back.
  NonRigidKalman<28>::Noises noises;
  noises.fill(Matrix3d::Identity());
  for (const double time : {0.01, 0.02, 0.03, 0.04}) {
    filter.PredictTo(time);
    filter.Update(SimilarityTransform<double>(hand.translation, hand.rotation, 1),
                  RigidKalman::Matrix6::Identity() * 1e-6, joints, noises);
  }
  expect_joints(Matrix3d::Identity(), Vector3d::Zero(), "back in its place");
  JointSet still;
  still.fill(Eigen::Vector3f::Zero());
  // The first argument is the correction that would bring the last six entries of the state to
  // zero.
  filter.UpdateVelocities(-filter.State().tail<6>(), RigidKalman::Matrix6::Identity() * 1e-6, still, noises);
  filter.DampVelocity(1, 1e-3);
  EXPECT_LT(filter.Joint(4).Velocity().norm() + filter.LinearVelocity().norm(), 1);
}

}  // namespace
}  // namespace zell
