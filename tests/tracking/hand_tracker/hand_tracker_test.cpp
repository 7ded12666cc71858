// From frames to tracked hands: what clients get, how evaluators take turns, and what bad numbers do.
#include <gmock/gmock.h>

#include <bit>
#include <cmath>
#include <limits>
#include <stdexcept>
#include <thread>

#include "calibration/FlatCalibration.h"
#include "calibration/KbRad4.h"
#include "tests/CapturedLog.h"
#include "tests/models/HandModel.h"
#include "tests/tracking/hand_tracker/HandScenes.h"
#include "tracking/evaluator/Evaluator.h"
#include "tracking/hand_tracker/HandTrackerImpl.h"

namespace zell {
namespace {

using testing::ElementsAre;
using testing::FloatNear;

constexpr float nan = std::numeric_limits<float>::quiet_NaN();

// Fixture around one Desktop tracker with its own clock and frame counter. Most tests put in a
// StubEvaluator, change its pose through the returned reference and read the outcome of the next
// frame.
class Tracker : public testing::Test {
 protected:
  using Results = std::vector<kr::TrackingHands>;

  static std::shared_ptr<const ImageFrame> frame(bool dark = false) {
    return std::make_shared<ImageFrame>(cv::Mat(8, 4, CV_8UC1, cv::Scalar(100)), dark, 2, std::vector<uint32_t>(),
                                        std::vector<uint32_t>(), std::vector<uint32_t>());
  }
  // Frames come every 10 ms.
  Results process(size_t frame_count = 1) {
    time_ += 10'000;
    // All entries of the list share one frame, and a count of 0 gives an empty list. The first
    // frame has id 1 and time 1'010'000.
    return tracker_.process({++frame_id_, time_, false}, HandTracker::Frames(frame_count, frame()), nullptr);
  }
  // An empty answer becomes a default result here, so a test about whether a frame gives anything
  // at all has to call process() instead.
  kr::TrackingHands hands() {
    Results results = process();
    return results.empty() ? kr::TrackingHands() : results[0];
  }
  // The tracker owns it.
  StubEvaluator& use(Pose pose, bool subtracts = false) {
    auto evaluator = std::make_unique<StubEvaluator>(std::move(pose), subtracts);
    // Taken before the move empties the pointer. The object itself stays where it is, so the
    // reference holds until the tracker drops this evaluator; after a handover to a newer one it
    // must not be used.
    StubEvaluator& result = *evaluator;
    tracker_.set_evaluator(std::move(evaluator));
    return result;
  }

  // The order matters: tracker_ is built from config_ and camera_, so both have to be declared
  // before it, and they are destroyed after it.
  Config config_{""};
  std::shared_ptr<StubCamera> camera_ = std::make_shared<StubCamera>();
  HandTrackerImpl tracker_{camera_, TrackingMode::Desktop, [](float) {}, config_};
  int64_t time_ = 1'000'000, frame_id_ = 0;
};

Eigen::Vector3d vector(const ZellVector& v) {
  return {v.x, v.y, v.z};
}
Eigen::Quaterniond rotation(const ZellQuaternion& q) {
  // Eigen's constructor wants w first, while ZellQuaternion lists it last.
  return {q.w, q.x, q.y, q.z};
}
// A macro, so that a failure names the line of the test. A NaN fails it too, because no comparison
// with NaN is true.
#define EXPECT_AT(actual, expected) EXPECT_LT((vector(actual) - (expected)).norm(), 0.01)

// The bone's own z axis points back along it.
void expect_bone(const ZellBone& bone) {
  const Eigen::Quaterniond q = rotation(bone.rotation);
  EXPECT_NEAR(q.norm(), 1, 1e-5);
  const Eigen::Vector3d along = vector(bone.end) - vector(bone.start);
  if (along.norm() < 1) return;  // the thumb has no metacarpal
  // Turning the bone's -z axis by its rotation must give the direction from start to end. Without
  // a length there is no direction to compare, so such a bone is only checked for a unit
  // quaternion.
  EXPECT_LT((q * Eigen::Vector3d(0, 0, -1) - along.normalized()).norm(), 1e-3);
}

TEST_F(Tracker, TellsThePoseOfAHand) {
  const CapsuleHand truth = left_hand();
  use(Pose().with(truth)).gestures = {3, 4};
  // The first frame only starts the track. The second has one to measure against: 10'000 us later,
  // which makes a tracked time of 10'000 and a rate of 1'000'000 / 10'000 = 100.
  hands();
  const kr::TrackingHands result = hands();
  ASSERT_EQ(result.hand_count, 1u);
  EXPECT_EQ(result.frame_id, 2);
  EXPECT_EQ(result.timestamp, time_);
  EXPECT_EQ(result.frame_rate, 100);
  EXPECT_EQ(result.joints[0].size(), 28u);
  EXPECT_TRUE(result.joints[1].empty());

  const ZellHand& hand = result.blocks[0];
  // Type 0 is a left hand and 1 a right one; the joints are indexed the same way, so joints[1] is
  // empty here.
  EXPECT_EQ(hand.type, 0u);
  EXPECT_EQ(hand.id, 1u);
  EXPECT_EQ(hand.tracked_time, 10'000u);
  EXPECT_EQ(hand.flags, 5u);
  EXPECT_EQ(hand.confidence, 1);
  EXPECT_AT(hand.palm.position, Eigen::Vector3d(40, 300, -20));
  EXPECT_AT(hand.palm.velocity, Eigen::Vector3d::Zero());
  // The palm follows the same convention as the bones: it points along its own -z, and its normal
  // is its own -y.
  EXPECT_AT(hand.palm.normal, -truth.rotation.col(1));
  EXPECT_AT(hand.palm.direction, -truth.rotation.col(2));
  // Compared as matrices, since q and -q are the same rotation but differ in every component.
  EXPECT_TRUE(rotation(hand.palm.orientation).toRotationMatrix().isApprox(truth.rotation, 1e-4));
  EXPECT_NEAR(hand.palm.width, 84.25, 1e-3);
  for (int finger = 0; finger < finger_count; ++finger) {
    const ZellDigit& digit = hand.digits[finger];
    EXPECT_EQ(digit.digit_index, static_cast<uint32_t>(finger));
    EXPECT_EQ(digit.flag, 1u);
    // The four bones run outwards: bone 0 starts at the metacarpal base, bone 1 at the base of the
    // finger, and bone 3 ends at the tip.
    EXPECT_AT(digit.bones[0].start, truth.metacarpal_base(finger));
    EXPECT_AT(digit.bones[1].start, truth.finger_base_world(finger));
    EXPECT_AT(digit.bones[3].end, truth.fingers[finger].tip());
    for (const ZellBone& bone : digit.bones) expect_bone(bone);
  }
  EXPECT_AT(hand.arm.start, truth.forearm_elbow_end());
  EXPECT_AT(hand.arm.end, truth.forearm_wrist_end());
  EXPECT_NEAR(hand.arm.width, 59, 1e-3);
  expect_bone(hand.arm);
}

TEST_F(Tracker, TellsTheMirrorImageForTheOtherHand) {
  use(both_hands());
  hands();
  const kr::TrackingHands result = hands();
  ASSERT_EQ(result.hand_count, 2u);
  const ZellHand &left = result.blocks[0], &right = result.blocks[1];
  // The mirror is the plane x = 0, so positions differ only in the sign of x.
  const auto expect_mirrored = [](const ZellVector& a, const ZellVector& b) {
    EXPECT_AT(a, Eigen::Vector3d(-b.x, b.y, b.z));
  };
  const auto expect_turned = [](const ZellQuaternion& a, const ZellQuaternion& b) {
    // Mirroring in x keeps a turn about the x axis and reverses turns about y and z, hence the
    // signs: 30 degrees about y become -30. The absolute value of the dot product accepts q as
    // well as -q.
    EXPECT_NEAR(std::abs(rotation(a).dot(rotation({b.x, -b.y, -b.z, b.w}))), 1, 1e-5);
  };
  EXPECT_EQ(right.type, 1u);
  expect_mirrored(left.palm.position, right.palm.position);
  expect_turned(left.palm.orientation, right.palm.orientation);
  expect_mirrored(left.arm.start, right.arm.start);
  expect_turned(left.arm.rotation, right.arm.rotation);
  for (int finger = 0; finger < finger_count; ++finger)
    for (int bone = 0; bone < 4; ++bone) {
      expect_mirrored(left.digits[finger].bones[bone].end, right.digits[finger].bones[bone].end);
      expect_turned(left.digits[finger].bones[bone].rotation, right.digits[finger].bones[bone].rotation);
    }
  // Angles and distances have no side, so they have to be equal without a change of sign.
  EXPECT_NEAR(left.angle, right.angle, 1e-3);
  EXPECT_NEAR(left.distance, right.distance, 1e-2);
}

TEST_F(Tracker, MeasuresGripAndPinch) {
  StubEvaluator& evaluator = use(Pose());
  const struct {
    double bend;
    float grip, curl;
    uint32_t extended;
  } cases[] = {{0.2, 0, 0.5f, 1}, {0.7, 0.5f, 1.5f, 1}, {1.5, 1, 3.1f, 0}};
  for (const auto& c : cases) {
    // The evaluator stays the same, so each bend is a sudden jump within one running track. The
    // exact values expected below leave no room for smoothing over earlier frames.
    evaluator.pose = Pose().with(left_hand(c.bend));
    const ZellHand hand = hands().blocks[0];
    EXPECT_NEAR(hand.ratio_2, c.grip, 0.001) << c.bend;
    EXPECT_NEAR(hand.angle, c.curl, 0.001) << c.bend;
    EXPECT_EQ(hand.digits[1].flag, c.extended) << c.bend;
  }
  JointSet joints = HandMeasurementPoints(left_hand());
  evaluator.pose = Pose().with(joints, true);
  EXPECT_EQ(hands().blocks[0].ratio_1, 0);
  // Putting point 8 onto point 3 closes the gap behind both pinch values: ratio_1 jumps from 0 to
  // 1 and the distance falls to nothing.
  joints[8] = joints[3];
  evaluator.pose = Pose().with(joints, true);
  const ZellHand pinching = hands().blocks[0];
  EXPECT_EQ(pinching.ratio_1, 1);
  EXPECT_LT(pinching.distance, 0.01);
}

TEST_F(Tracker, FollowsAHandUntilItIsLost) {
  StubEvaluator& evaluator = use(Pose().with(left_hand()));
  CapsuleHand moved = left_hand();
  moved.translation.x() += 5;
  moved.rebuild();

  // A new track has no earlier position, so its velocity is zero and not the distance from the
  // origin.
  EXPECT_AT(hands().blocks[0].palm.velocity, Eigen::Vector3d::Zero());
  evaluator.pose = Pose().with(moved);
  // 5 units in 10 ms are 500 per second. The tolerance is wider than in EXPECT_AT because dividing
  // by 0.01 s enlarges rounding errors of the position a hundredfold.
  EXPECT_LT((vector(hands().blocks[0].palm.velocity) - Eigen::Vector3d(500, 0, 0)).norm(), 0.1);
  evaluator.pose = Pose().with(HandMeasurementPoints(moved), true, -1);
  const kr::TrackingHands lost = hands();
  EXPECT_EQ(lost.hand_count, 0u);
  EXPECT_EQ(lost.joints[0].size(), 28u) << "a negative score still tells where the model looked";
  // The hand comes back as a new one. Measured against the frame in which it was lost, it would
  // have moved 5 units back in x and show a velocity of -500.
  evaluator.pose = Pose().with(left_hand());
  const ZellHand found = hands().blocks[0];
  EXPECT_EQ(found.id, 2u);
  EXPECT_EQ(found.tracked_time, 0u);
  EXPECT_AT(found.palm.velocity, Eigen::Vector3d::Zero());

  // The next frame is at -3'950'000, before the track began. Time and velocity over a negative
  // step would mean nothing, so both start again from zero.
  time_ -= 5'000'000;  // the clock was set back
  const ZellHand earlier = hands().blocks[0];
  EXPECT_EQ(earlier.tracked_time, 0u);
  EXPECT_AT(earlier.palm.velocity, Eigen::Vector3d::Zero());
}

TEST_F(Tracker, TellsHowSureTheModelIs) {
  // The model gives logarithms of variances, here of 0.5 for the left hand and 3 for the right.
  StubEvaluator& evaluator = use(both_hands().with_log_variance(std::log(0.5f), std::log(3.0f)));
  hands();
  EXPECT_EQ(tracker_.get_hand_confidences(), std::pair(1.0f, 1.0f)) << "no threshold, no doubt";
  // Confidence is 1 - variance / threshold, cut off at zero: 1 - 0.5 / 2 = 0.75 on the left, and 1
  // - 3 / 2 is below zero on the right.
  evaluator.kill_threshold = 2;
  const kr::TrackingHands result = hands();
  EXPECT_NEAR(result.blocks[0].confidence, 0.75, 1e-6);
  EXPECT_EQ(result.blocks[1].confidence, 0);
  // A variance that isn't a number counts as no confidence at all. The right hand now has exp(0) =
  // 1, which gives 1 - 1 / 2 = 0.5.
  evaluator.pose.with_log_variance(nan, 0);
  hands();
  EXPECT_EQ(tracker_.get_hand_confidences(), std::pair(0.0f, 0.5f));
}

bool is_finite(const kr::TrackingHands& result) {
  for (uint32_t i = 0; i < result.hand_count; ++i) {
    const ZellHand& hand = result.blocks[i];
    std::vector<float> values = {hand.confidence, hand.distance, hand.angle, hand.ratio_1, hand.ratio_2};
    const auto append = [&values](const auto& record) {
      // Reads a record as a row of floats, which works only while all its members are 4-byte
      // floats; an integer would be read by its bits. Digits also hold integers, so they are taken
      // bone by bone.
      const auto floats = std::bit_cast<std::array<float, sizeof record / 4>>(record);
      values.insert(values.end(), floats.begin(), floats.end());
    };
    append(hand.palm);
    append(hand.arm);
    for (const ZellDigit& digit : hand.digits)
      for (const ZellBone& bone : digit.bones) append(bone);
    if (!std::all_of(values.begin(), values.end(), [](float value) { return std::isfinite(value); })) return false;
  }
  // Joints are checked whatever hand_count says, because they are also filled for a hand that
  // isn't counted.
  for (const auto& joints : result.joints)
    for (const ZellVector& joint : joints)
      if (!vector(joint).allFinite()) return false;
  return true;
}

// One bad frame in the middle of a track: the frame behind it must be the same as without it.
class BadNumbers : public Tracker, public testing::WithParamInterface<bool> {
 protected:
  // By now the base class has already built tracker_, so after() makes its own trackers, with the
  // setting in place from the start.
  BadNumbers() { config_.Set("use_squishy_hands", GetParam()); }

  // Each sequence gets a fresh tracker and the same timestamps from 10'000 on, so two runs differ
  // only by their poses. Every result on the way has to be finite, but only the last is returned.
  // The stub must give a result for each frame, as the first is taken unchecked.
  kr::TrackingHands after(const std::vector<Pose>& poses) {
    HandTrackerImpl tracker(
        camera_, TrackingMode::Desktop, [](float) {}, config_);
    auto evaluator = std::make_unique<StubEvaluator>();
    StubEvaluator& stub = *evaluator;
    tracker.set_evaluator(std::move(evaluator));
    kr::TrackingHands result;
    int64_t time = 0;
    for (const Pose& pose : poses) {
      time += 10'000;
      stub.pose = pose;
      result = tracker.process({1, time, false}, {frame()}, nullptr)[0];
      EXPECT_TRUE(is_finite(result));
    }
    return result;
  }
};

TEST_P(BadNumbers, NeverLeaveTheTrackerNorStay) {
  CapsuleHand moved = left_hand();
  moved.translation.y() += 10;
  moved.rebuild();
  const Pose before = Pose().with(left_hand()), last = Pose().with(moved);
  // The yardstick has a good frame where the other runs have the bad one.
  const kr::TrackingHands expected = after({before, before, last});

  testing::internal::CaptureStdout();  // where the fit complains
  std::vector<Pose> bad_poses(4, before);
  for (float& value : bad_poses[0].values) value = nan;
  // Finite by itself, but its square is far beyond the largest float, about 3.4e38, so lengths
  // computed in float overflow.
  for (float& value : bad_poses[1].values) value = 1e37f;
  // These are all 28 * 3 coordinates of the left hand. Every joint lands on the same point, so
  // bones have neither length nor direction.
  for (size_t i = 0; i < 84; ++i) bad_poses[2].values[GenericPoseData::left_joints_at + i] = 0.1f;
  bad_poses[3].values[182] = nan;
  for (size_t joint = 0; joint < 28; ++joint)
    for (const float bad : {nan, std::numeric_limits<float>::infinity(), 1e36f, 1e30f, -1e18f, 0.0f}) {
      bad_poses.push_back(before);
      bad_poses.back().values[GenericPoseData::left_joints_at + 3 * joint + joint % 3] = bad;
    }
  for (const Pose& bad : bad_poses) {
    const ZellHand hand = after({before, bad, last}).blocks[0];
    // Exact equality: anything the bad frame leaves behind, even in the last digit, makes this
    // fail. Velocity is left out, since it depends on the frame before.
    EXPECT_EQ(hand.palm.position, expected.blocks[0].palm.position);
    EXPECT_EQ(hand.ratio_1, expected.blocks[0].ratio_1);
    EXPECT_EQ(hand.angle, expected.blocks[0].angle);
    EXPECT_EQ(hand.digits[2].bones[3].rotation, expected.blocks[0].digits[2].bones[3].rotation);
  }
  // Two bad frames and no good one before: pose 4 is the first from the loop, with NaN as x of
  // joint 0. The last frame then has nothing to measure against, so its velocity is zero.
  EXPECT_EQ(after({bad_poses[0], bad_poses[4], last}).blocks[0].palm.velocity, (ZellVector{0, 0, 0}));
  // Ends the capture, which has to happen before the next parameter starts one of its own.
  testing::internal::GetCapturedStdout();
}
INSTANTIATE_TEST_SUITE_P(Fits, BadNumbers, testing::Bool());

// The network sees a flat hand on either side, moved along x by a camera's brightness.
TEST_F(Tracker, RunsANetwork) {
  const test_models::HandModel model;
  tracker_.set_evaluator(
      Evaluator::create(std::make_shared<FlatCalibration>(std::vector<float>{0}, "flat"), model.model(), {}, false));
  const auto image = [&](int brightness) {
    // Twice the model's height, because the images of two cameras lie on top of each other.
    return HandTracker::Frames{std::make_shared<ImageFrame>(
        cv::Mat(2 * model.height, model.width, CV_8UC1, cv::Scalar(static_cast<double>(brightness))))};
  };
  const kr::TrackingHands dim = tracker_.process({1, 10'000, false}, image(60), nullptr)[0];
  const kr::TrackingHands bright = tracker_.process({2, 20'000, false}, image(160), nullptr)[0];
  ASSERT_EQ(dim.hand_count, 2u);
  ASSERT_EQ(bright.hand_count, 2u);
  for (int side = 0; side < 2; ++side) {
    const ZellPalm &before = dim.blocks[side].palm, &after = bright.blocks[side].palm;
    // Brightness 60 shifts hands that would stand at about -100 and 100. The tolerance is wide
    // here, while the shift between the two images, 160 - 60 = 100, is checked closely.
    EXPECT_NEAR(before.position.x, side == 0 ? -40 : 160, 25);
    EXPECT_NEAR(after.position.x - before.position.x, 100, 0.01);
    // 100 units in 10 ms are 10'000 per second. Even so long a jump must not break the track, so
    // the id stays.
    EXPECT_NEAR(after.velocity.x, 10'000, 1);
    EXPECT_EQ(bright.blocks[side].id, dim.blocks[side].id);
    EXPECT_EQ(bright.blocks[side].digits[2].flag, 1u);
  }
  EXPECT_EQ(tracker_.get_hand_confidences().first, bright.blocks[0].confidence);
}

TEST_F(Tracker, DoesNothingWithoutAnEvaluatorOrLight) {
  EXPECT_FALSE(tracker_.has_evaluator());
  EXPECT_TRUE(process().empty());
  StubEvaluator& evaluator = use(both_hands());
  // Here both the frame's data and the image are marked dark. As with an empty list, the evaluator
  // isn't even run.
  EXPECT_TRUE(tracker_.process({1, 1, true}, {frame(true)}, nullptr).empty());
  EXPECT_TRUE(process(0).empty());
  EXPECT_EQ(evaluator.runs, 0);
}

TEST_F(Tracker, HandsOverWithoutLosingTheHands) {
  const StubEvaluator& old = use(both_hands());
  hands();
  // A second evaluator doesn't replace the first at once. It gets tries in between and takes over
  // when it finds the hands that are being tracked.
  StubEvaluator& late = use(Pose().with(left_hand()));
  // Every third frame is a try; it gives nothing as long as a hand is missing.
  EXPECT_TRUE(process().empty());
  for (int i = 0; i < 2; ++i) EXPECT_EQ(hands().blocks[1].id, 2u);
  // One run before the newcomer and two between its tries. This has to be read before the
  // handover, after which the old evaluator may be gone.
  EXPECT_EQ(old.runs, 3);
  late.pose = both_hands();
  // This is the second try, and it succeeds. The ids stay 1 and 2, so clients don't notice the
  // change.
  EXPECT_THAT(hands().blocks, ElementsAre(testing::Field(&ZellHand::id, 1), testing::Field(&ZellHand::id, 2)));
  hands();
  EXPECT_EQ(late.runs, 3) << "it is the only one now";
}

TEST_F(Tracker, TakesABlindEvaluatorOnItsEleventhTry) {
  use(both_hands());
  hands();
  const StubEvaluator& blind = use(Pose());
  int empty = 0;
  // Frames 0, 3, 6 up to 27 are tries and give nothing, ten in all. Frame 30, just after the loop,
  // is the eleventh, and from then on the newcomer is accepted without having seen a hand.
  for (int i = 0; i < 30; ++i) empty += process().empty();
  EXPECT_EQ(empty, 10);
  EXPECT_EQ(process().size(), 1u);
  EXPECT_EQ(blind.runs, 11);
}

TEST_F(Tracker, GivesEachEvaluatorTheFramesItNeeds) {
  const StubEvaluator& single = use(both_hands());
  EXPECT_EQ(tracker_.get_frame_subtraction_mode(), HandTracker::SingleFrames);
  hands();
  const StubEvaluator& subtracting = use(Pose(), true);
  // While both are in use, either kind of input is welcome, as one evaluator takes single frames
  // and the other takes pairs.
  EXPECT_EQ(tracker_.get_frame_subtraction_mode(), HandTracker::EitherOfBoth);
  process(1);
  process(3);
  process(1);
  // The pair reaches the subtracting evaluator, which sees no hand while two are tracked, so the
  // try gives nothing. Five calls make four runs, which leaves one list that neither could use.
  EXPECT_TRUE(process(2).empty());
  EXPECT_EQ(single.runs, 3);
  EXPECT_EQ(subtracting.runs, 1);
}

class ManyEvaluators : public Tracker {
 protected:
  // Keeps plain pointers to the stubs before the tracker takes them over. They have the order of
  // the poses, and so have the results of process(). No poses at all is allowed and gives the mode
  // nothing to run.
  std::vector<StubEvaluator*> run_side_by_side(std::vector<Pose> poses) {
    HandTracker::Evaluators evaluators;
    std::vector<StubEvaluator*> stubs;
    for (Pose& pose : poses) {
      evaluators.push_back(std::make_unique<StubEvaluator>(std::move(pose)));
      stubs.push_back(static_cast<StubEvaluator*>(evaluators.back().get()));
    }
    tracker_.enter_multi_model_mode(std::move(evaluators));
    return stubs;
  }
};

TEST_F(ManyEvaluators, EachReportsItsOwnHands) {
  use(Pose().with(left_hand()));
  run_side_by_side({Pose(), both_hands(), Pose().with(mirrored(left_hand()))});
  const Results results = process();
  ASSERT_EQ(results.size(), 3u);
  EXPECT_EQ(results[0].hand_count, 0u);
  EXPECT_EQ(results[1].hand_count, 2u);
  EXPECT_EQ(results[2].blocks[0].type, 1u);
  // Settings that belong to a single evaluator are refused while several run side by side.
  EXPECT_THROW(tracker_.set_classifier_thresholds(1, 1), std::runtime_error);
  EXPECT_THROW(tracker_.set_camera_orientation(CameraOrientation::Automatic, camera_), std::runtime_error);
  tracker_.exit_multi_model_mode();
  EXPECT_EQ(hands().hand_count, 1u) << "the evaluator from before is back";
}

TEST_F(ManyEvaluators, LetAnExceptionThroughAndGoOn) {
  const auto evaluators = run_side_by_side({both_hands(), both_hands(), both_hands()});
  evaluators[1]->on_run = [] { throw std::runtime_error("no engine"); };
  evaluators[2]->on_run = [] { throw std::logic_error("another one"); };
  // Two evaluators throw, and the exception that comes out is that of the earlier one in the list.
  // A logic_error isn't a runtime_error, so the other would fail this line.
  EXPECT_THROW(process(), std::runtime_error);
  EXPECT_EQ(evaluators[0]->runs, 1);
  for (StubEvaluator* evaluator : evaluators) evaluator->on_run = [] {};
  EXPECT_EQ(process().size(), 3u);
}

TEST_F(ManyEvaluators, LeaveNothingToRunWhenThereWasNoEvaluatorBefore) {
  run_side_by_side({});
  EXPECT_TRUE(process().empty());
  tracker_.exit_multi_model_mode();
  EXPECT_FALSE(tracker_.has_evaluator());
  EXPECT_TRUE(process().empty());
}

TEST_F(ManyEvaluators, KeepTheOneThatWasAboutToTakeOver) {
  use(both_hands());
  hands();
  const StubEvaluator& newest = use(Pose());
  run_side_by_side({both_hands()});
  tracker_.exit_multi_model_mode();
  hands();
  // The newcomer was still waiting for its first try when the mode began. Its turn comes right
  // after the mode ends.
  EXPECT_EQ(newest.runs, 1);
}

TEST_F(Tracker, TurnsFramesAsTheSettingsAndTheCalibrationSay) {
  config_.Set("camera_orientation", "inverted");
  // Where the first of the pixels 0 to 3 comes from.
  const auto first_pixel = [this](HandTracker& tracker) {
    ImageFrame image(cv::Mat_<uint8_t>({4, 1}, {0, 1, 2, 3}));
    tracker.preprocess(image);
    return static_cast<int>(*image.image().data);
  };
  HandTrackerImpl inverted(
      camera_, TrackingMode::Hmd, [](float) {}, config_);
  EXPECT_EQ(first_pixel(inverted), 3);
  camera_->calibration = std::make_shared<kr::KbRad4>();
  HandTrackerImpl swapping(
      camera_, TrackingMode::Hmd, [](float) {}, config_);
  EXPECT_EQ(first_pixel(swapping), 2);
  StubEvaluator& evaluator = use(Pose());
  // This tracker was built before the setting and the calibration changed, so it leaves the frame
  // as it is.
  EXPECT_EQ(first_pixel(tracker_), 0);
  tracker_.set_camera_orientation(CameraOrientation::FixedInverted, camera_);
  tracker_.set_camera_orientation(CameraOrientation::Automatic, camera_);
  EXPECT_EQ(first_pixel(tracker_), 3);
  // Each change of the orientation gives the running evaluator a calibration, so two calls count
  // 2.
  EXPECT_EQ(evaluator.calibrations, 2);
}

TEST_F(Tracker, ChoosesAutoExposureByMode) {
  camera_->adjusts_exposure = true;
  // The fixture's own tracker has already been built with this camera; whatever it did must not
  // count.
  camera_->exposure_resets = 0;
  const auto enabled = [this](TrackingMode mode) {
    return HandTrackerImpl(
               camera_, mode, [](float) {}, config_)
        .get_auto_exposure_enabled();
  };
  EXPECT_TRUE(enabled(TrackingMode::Desktop));
  EXPECT_EQ(camera_->exposure_resets, 0);
  EXPECT_FALSE(enabled(TrackingMode::Hmd));
  // Only the tracker that leaves auto exposure off resets the camera's exposure.
  EXPECT_EQ(camera_->exposure_resets, 1);
  config_.Set("auto_exposure_hmd_enabled", true);
  EXPECT_TRUE(enabled(TrackingMode::Hmd));
  config_.Set("auto_exposure_config", "bright");
  // An unknown value is an error and doesn't quietly fall back to a default.
  EXPECT_THROW(enabled(TrackingMode::Hmd), std::runtime_error);
}

// For the thread sanitizer.
TEST_F(Tracker, TakesSettingsFromOtherThreadsWhileFramesRun) {
  use(both_hands());
  std::atomic<bool> stop = false;
  // Declared after stop, so the threads are joined before the flag they read goes away.
  std::vector<std::jthread> others;
  const auto repeat = [&](auto action) {
    // The action is copied, because the parameter of repeat ends long before the thread does.
    others.emplace_back([&stop, action] {
      for (int i = 0; !stop; ++i) action(i);
    });
  };
  repeat([&](int i) { tracker_.set_image_mask({0.1f * static_cast<float>(i % 3), 0, 0, 0, i % 256}, nullptr); });
  repeat([&](int i) { tracker_.set_camera_orientation(static_cast<CameraOrientation>(i % 3), camera_); });
  repeat([&](int i) { tracker_.set_classifier_thresholds(1, static_cast<float>(1 + i % 2)); });
  repeat([&](int) { tracker_.get_hand_confidences(); });
  repeat([&](int i) { tracker_.set_auto_exposure_enabled(i % 2 == 0); });
  for (int i = 0; i < 200; ++i) {
    // At frames 10, 30, 50 and so on a handover begins while the other threads are busy. Old and
    // new evaluators see the same two hands, so no try may cost a frame.
    if (i % 20 == 10) use(both_hands());
    ImageFrame image(cv::Mat(8, 4, CV_8UC1, cv::Scalar(100)));
    tracker_.preprocess(image);
    EXPECT_EQ(hands().hand_count, 2u);
  }
  // The loops look only at this flag, and the join waits for them. Nothing above may leave the
  // test early, which is why the checks are EXPECT and not ASSERT.
  stop = true;
}

}  // namespace
}  // namespace zell
