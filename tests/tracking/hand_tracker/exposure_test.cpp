// Which change of exposure follows from how bright the image and the hands are.
#include <gtest/gtest.h>

#include <cmath>

#include "tests/tracking/hand_tracker/HandScenes.h"
#include "tracking/hand_tracker/AutoExposureController.h"

namespace zell {
namespace {

ImageFrame image_of(int level) {
  return ImageFrame(cv::Mat(200, 200, CV_8UC1, cv::Scalar(level)));
}

class AutoExposure : public testing::Test {
 protected:
  // The change for a frame, or 99 when there was no answer.
  float change(const JsonValue::Hash& settings, int image_level, float patch_level, int64_t frame_id = 0) {
    const auto patch = make_tensor({1, 4, 4, 2}, ElementType::Float32);
    // Only the second channel is bright.
    for (size_t i = 1; i < 32; i += 2) static_cast<float*>(patch->tensor.data)[i] = patch_level;
    float answer = 99;
    RadianceRatioAutoExposureController controller(
        camera_, [&](float change) { answer = change; }, settings, false);
    controller.update(image_of(image_level), {patch->tensor, Tensor()}, frame_id);
    return answer;
  }

  std::shared_ptr<StubCamera> camera_ = std::make_shared<StubCamera>();
};

TEST_F(AutoExposure, ApproachesTheGoalInSteps) {
  const JsonValue::Hash half = {{"goal_radiance", JsonValue("0.5")}};
  const struct {
    int image;
    float patch, change;
  } cases[] = {
      {100, 127.6f, 0},                                      // close enough
      {60, 0, std::sqrt(0.91f * 0.5f * 255 / 59) - 1},       // dark: the level is one below
      {60, 250.7f, std::sqrt(1.1f * 0.5f * 255 / 250) - 1},  // the hand is too bright
      {0, NAN, std::sqrt(0.91f * 0.5f * 255 / 1) - 1},       // counting stops at level 1
      {10, 1e30f, std::sqrt(1.1f * 0.5f) - 1},               // beyond the scale
  };
  for (const auto& c : cases) EXPECT_NEAR(change(half, c.image, c.patch), c.change, 1e-5) << c.image << " " << c.patch;
}

TEST_F(AutoExposure, RunsOnEveryThirdFrameUnlessToldOtherwise) {
  const auto frames = [this](const JsonValue::Hash& settings) {
    std::string text;
    for (int64_t id = 0; id < 7; ++id) text += change(settings, 100, 0, id) == 99 ? '-' : 'x';
    return text;
  };
  EXPECT_EQ(frames({}), "x--x--x");
  EXPECT_EQ(frames({{"run_interval", JsonValue(-1)}}), "xxxxxxx");
  EXPECT_EQ(frames({{"run_interval", JsonValue(0)}}), "x------");
}

TEST_F(AutoExposure, SurvivesSettingsBeyondTheirRange) {
  for (const double percentile : {-3.0, 1.0, 1e30, std::nan("")}) {
    const JsonValue::Hash settings = {{"patch_intensity_percentile", JsonValue(percentile)},
                                      {"image_intensity_percentile", JsonValue(percentile)}};
    EXPECT_TRUE(std::isfinite(change(settings, 100, 50)));
  }
  EXPECT_EQ(change({{"goal_radiance", JsonValue(std::nan(""))}}, 100, 50), 0);
}

}  // namespace
}  // namespace zell
