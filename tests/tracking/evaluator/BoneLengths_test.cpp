#include "tracking/evaluator/BoneLengths.h"

#include <gmock/gmock.h>

#include <cmath>
#include <string>

#include "tests/SettingsDirectory.h"
#include "tests/models/HandModel.h"
#include "tracking/evaluator/BoneLengthCorrection.h"

namespace zell {
namespace {

using testing::ElementsAreArray;

// The thumb's joints lie 1, 2 and 3 apart along x.
std::vector<float> thumb() {
  std::vector<float> joints(84);
  joints[3] = 1;
  joints[6] = 3;
  joints[9] = 6;
  return joints;
}

TEST(BoneLengths, MeasureEachFingerAlone) {
  const BoneLengths lengths = compute_bone_lengths(test_models::resting_joints(true).data());
  const std::vector<float> millimetres = {46, 32, 17, 0,  68, 40, 22, 12, 0,  65, 45, 26, 13, 0,
                                          58, 41, 26, 13, 0,  54, 33, 18, 12, 0,  0,  0,  0,  0};
  ASSERT_EQ(lengths.size(), millimetres.size());
  for (size_t i = 0; i < lengths.size(); ++i) EXPECT_NEAR(lengths[i] * 1000, millimetres[i], 0.1) << i;
}

TEST(BoneLengths, MoveTheRestOfAFingerAlong) {
  std::vector<float> joints = thumb();
  BoneLengths lengths(28);
  lengths[0] = 2;
  lengths[1] = 2;
  lengths[2] = 1;
  apply_bone_lengths(joints.data(), lengths);
  EXPECT_THAT(std::vector<float>(joints.begin(), joints.begin() + 12),
              ElementsAreArray({0, 0, 0, 2, 0, 0, 4, 0, 0, 5, 0, 0}));

  joints = thumb();
  apply_bone_lengths(joints.data(), {});
  EXPECT_EQ(joints, thumb());
}

GenericPoseData pose(float scale, float variance, bool present) {
  std::vector<float> values(184);
  const std::vector<float> joints = thumb();
  for (size_t i = 0; i < joints.size(); ++i) values[10 + i] = joints[i] * scale;
  values[94] = std::log(variance);
  values[182] = present;
  return GenericPoseData(values);
}

TEST(BoneLengths, AreThoseOfTheHandWhenItWasSeenBest) {
  BoneLengthCorrection correction;
  const auto thumb_tip = [&] {
    std::vector<float> joints = thumb();
    correction.correct_left(joints.data());
    return joints[9];
  };
  EXPECT_EQ(thumb_tip(), 6);  // nothing learnt yet
  const auto start = BoneLengthCorrection::Clock::now();
  using std::chrono::seconds;
  correction.learn(pose(2, 0.25f, true), 1, start);
  EXPECT_FLOAT_EQ(thumb_tip(), 12);
  correction.learn(pose(3, std::nanf(""), true), 1, start);
  EXPECT_FLOAT_EQ(thumb_tip(), 12);
  correction.learn(pose(3, 0.5f, true), 1, start + seconds(1));
  EXPECT_FLOAT_EQ(thumb_tip(), 12);
  correction.learn(pose(3, 0.125f, true), 1, start + seconds(2));
  EXPECT_FLOAT_EQ(thumb_tip(), 18);
  correction.learn(pose(4, 0.5f, false), 1, start + seconds(6));
  EXPECT_FLOAT_EQ(thumb_tip(), 18);
  correction.learn(pose(4, 0.5f, false), 1, start + seconds(7));
  EXPECT_FLOAT_EQ(thumb_tip(), 24);
}

TEST(BoneLengths, ComeFromTheUsersFileWhenThereIsOne) {
  ASSERT_TRUE(settings_directory_is_set);
  const auto write = [](const std::string& ring) {
    settings_directory.write("user_bone_lengths.json",
                             R"({"thumb_lengths": [1, "2", 3, 99], "index_lengths": [4, 5, 6, 7],
        "middle_lengths": [1, 1, 1, 1], "pinky_lengths": [1, 1, 1, 1], "ring_lengths": )" +
                                 ring + "}");
  };
  write("[1, 1, 1, 1]");
  const auto lengths = load_user_bone_lengths();
  ASSERT_TRUE(lengths);
  EXPECT_THAT(*lengths,
              ElementsAreArray({1, 2, 3, 0, 4, 5, 6, 7, 0, 1, 1, 1, 1, 0, 1, 1, 1, 1, 0, 1, 1, 1, 1, 0, 0, 0, 0, 0}));
  for (const char* ring : {"[1, 1, 1]", "null", "["}) {
    write(ring);
    EXPECT_FALSE(load_user_bone_lengths()) << ring;
  }
}

}  // namespace
}  // namespace zell
