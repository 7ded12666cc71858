// The samples as the build has made them, on the road that the server takes.
#include <gmock/gmock.h>

#include <cmath>
#include <map>

#include "cameras/capture/fake/CaptureDevice.h"
#include "foundation/config/Config.h"
#include "samples/HandCurves.h"
#include "tests/TemporaryDirectory.h"
#include "tracking/evaluator/Evaluator.h"
#include "tracking/hand_tracker/HandTrackerImpl.h"
#include "tracking/model/HintResolver.h"
#include "tracking/model/ModelManager.h"

namespace zell {
namespace {

// Lists the models that suit the camera's mode, calibration and camera count, and goes on only if
// the hint for the sample can be met. Returns null otherwise, which the test reports as a failure.
std::unique_ptr<Evaluator> choose_evaluator(CaptureDevice& camera) {
  const ModelManager manager(*GetResourceManager());
  const auto models = manager.getPlatformModels(
      {"", camera.get_default_tracking_mode(), camera.get_calibration_type(), camera.get_camera_count(), false});
  std::vector<ModelInfo> candidates;
  for (const Model& model : models) candidates.push_back(GetModelInfo(model));
  std::vector<std::string> hints = {"model_tag:sample"};
  SelectionAttributes attributes = camera.getSelectionAttributes();
  if (!HintResolver::resolveHints(candidates, hints, attributes)) return nullptr;
  return Evaluator::create(camera.get_calibration(), models.at(0), {}, false);
}

TEST(Samples, ShowHandsThatFollowTheCurves) {
  const auto camera = std::make_shared<fake::CaptureDevice>(1, MakeDefaultFakeDevice());
  ASSERT_TRUE(camera->open());
  const TemporaryDirectory settings;
  // The test creates no such file in the fresh directory, so no stored settings affect the result.
  const Config config(settings.path() / "none.json");
  HandTrackerImpl tracker(
      camera, TrackingMode::Desktop, [](float) {}, config);
  auto evaluator = choose_evaluator(*camera);
  ASSERT_TRUE(evaluator);
  tracker.set_evaluator(std::move(evaluator));

  constexpr double allowed_error = 1;  // millimetres
  double worst = 0;
  std::map<uint32_t, uint32_t> ids;  // by side
  // Once around, and on without a jump.
  for (int frame = 0; frame < samples::frame_count + samples::frames_per_phase; ++frame) {
    SCOPED_TRACE(frame);
    // The time follows from the frame number, 11,111 for each, so frame 2 comes at 22,222 however
    // fast the test runs.
    const auto results = tracker.process({frame, frame * 11'111, false}, {camera->read()}, nullptr);
    ASSERT_EQ(results.size(), 1);
    const kr::TrackingHands& result = results[0];
    // Each has_value counts as 0 or 1, so the sum is the number of curves that show a hand in this
    // frame.
    const int expected = samples::palm(true, frame).has_value() + samples::palm(false, frame).has_value();
    ASSERT_EQ(result.hand_count, expected);
    for (uint32_t i = 0; i < result.hand_count; ++i) {
      const ZellHand& hand = result.blocks[i];
      // The type the tracker reports picks the curve, so a hand given the wrong side is measured
      // against the wrong palm or finds none.
      const auto palm = samples::palm(hand.type == 0, frame);
      ASSERT_TRUE(palm);
      const ZellVector& found = hand.palm.position;
      // The straight distance over three axes: 0.6 off in x and 0.8 in y make 1.0, which is
      // already too much.
      const double error = std::hypot(found.x - (*palm)[0], found.y - (*palm)[1], found.z - (*palm)[2]);
      // Only the largest error is kept and judged after the loop, so a bad run gives one message
      // instead of one for each frame.
      worst = std::max(worst, error);
      // try_emplace stores the first id of a side and afterwards returns that stored one. A hand
      // that goes away and comes back under a new id therefore fails.
      EXPECT_EQ(ids.try_emplace(hand.type, hand.id).first->second, hand.id);
    }
  }
  EXPECT_LT(worst, allowed_error);
  // Without this, the test could pass with one side never shown.
  EXPECT_EQ(ids.size(), 2);
}

}  // namespace
}  // namespace zell
