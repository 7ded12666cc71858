/*
 * Gives invented models and hints to the resolver and checks the model it chooses, the hints it
 * accepts and the settings it selects. Most tests are tables of Choice rows that go through
 * expect_choices, which hands fresh copies to every row because resolveHints changes the hints and
 * the attributes in place. The device offered is either the capable one from device(), sometimes
 * with further demands, or one that can do next to nothing. The last test calls the tie-break
 * alone, the step that decides between several suitable models.
 */
#include "tracking/model/HintResolver.h"

#include <gmock/gmock.h>

#include <functional>

#include "tests/CapturedLog.h"

namespace zell {
namespace {

using testing::Contains;

using Names = std::vector<std::string>;

ModelInfo model(int64_t id, Names tags, Names features = {}) {
  // Every model carries its id as a tag, which is how a hint such as model_id:4 finds it. Tags are
  // compared as text, so model_id:04 finds nothing.
  tags.push_back("model_id:" + std::to_string(id));
  return {"hands-" + std::to_string(id) + ".zdat", "hands", id, std::move(tags), std::move(features)};
}

SelectionAttributes device() {
  SelectionAttributes attributes;
  // The rates are not sorted, so the fastest and the slowest have to be found by value and not by
  // position.
  attributes.frameRate = {{30, 120, 90}, 90, false};
  attributes.frameSubtraction = {{false, true}, false, false};
  attributes.immersive.supported = {true, false};
  attributes.option.supported = {"point_index_finger"};
  return attributes;
}

// Must not be the id of a candidate; -1 wouldn't do, as one of the models below has it.
constexpr int64_t none = -100;

struct Choice {
  const char* what;
  Names hints;
  int64_t model;  // or none
  Names accepted;
  // What the hints change in the attributes of the device.
  std::function<void(SelectionAttributes&)> expected = [](SelectionAttributes&) {};
};

// Compares just the four settings that hints can change here, and only what is selected, not what
// is supported.
void expect_equal(const SelectionAttributes& actual, const SelectionAttributes& expected) {
  EXPECT_EQ(actual.frameRate.selected, expected.frameRate.selected);
  EXPECT_EQ(actual.frameSubtraction.selected, expected.frameSubtraction.selected);
  EXPECT_EQ(actual.immersive.selected, expected.immersive.selected);
  EXPECT_EQ(actual.option.selected, expected.option.selected);
}

void expect_choices(const std::vector<ModelInfo>& candidates, const SelectionAttributes& offered,
                    const std::vector<Choice>& choices) {
  for (const Choice& choice : choices) {
    SCOPED_TRACE(choice.what);
    Names hints = choice.hints;
    // The expected attributes start as a copy of what was offered, so a row names only its
    // changes, and a setting touched by mistake shows up.
    SelectionAttributes attributes = offered, expected = offered;
    const auto chosen = HintResolver::resolveHints(candidates, hints, attributes);
    EXPECT_EQ(chosen ? chosen->model_id : none, choice.model);
    EXPECT_EQ(hints, choice.accepted);
    choice.expected(expected);
    expect_equal(attributes, expected);
  }
}

TEST(HintResolver, ChoosesModelAndSettingsByTheHints) {
  // Model 1 has nothing special and wins when no hint narrows the choice. Features are written
  // with hyphens and hints with underscores, and some names differ altogether: high_hand_fidelity
  // is met by ultra_performance_mode.
  const std::vector<ModelInfo> candidates = {
      model(1, {"cpu"}),
      model(2, {"cpu", "framesub"}),
      model(3, {"cpu"}, {"hand-on-object"}),
      model(4, {"cpu"}, {"microgestures", "ultra_performance_mode"}),
      model(5, {"cpu"}, {"ambient"}),
      model(6, {"dsp"}, {"surprise"}),
  };
  const auto rate = [](double value) {
    return [value](SelectionAttributes& attributes) { attributes.frameRate.selected = value; };
  };
  const auto subtraction = [](SelectionAttributes& attributes) { attributes.frameSubtraction.selected = true; };
  const auto immersive = [](bool value) {
    return [value](SelectionAttributes& attributes) { attributes.immersive.selected = value; };
  };
  const auto finger = [](SelectionAttributes& attributes) { attributes.option.selected = "point_index_finger"; };
  // Hints are taken in order, and one that would leave no model or contradict an earlier one is
  // dropped from the list. After hand_on_object only model 3 is left, so microgestures is refused.
  // With fast_hand_motion first, the rate becomes 120 and low_resource_usage can't bring it down
  // to 30.
  expect_choices(
      candidates, device(),
      {
          {"nothing asked for", {}, 1, {}},
          {"a misspelt hint", {"hand-on-object"}, 1, {}},
          {"a feature", {"hand_on_object"}, 3, {"hand_on_object"}},
          {"the first of two features that no model combines",
           {"hand_on_object", "microgestures"},
           3,
           {"hand_on_object"}},
          {"two features of one model",
           {"high_hand_fidelity", "microgestures"},
           4,
           {"high_hand_fidelity", "microgestures"}},
          {"the same hint twice", {"microgestures", "microgestures"}, 4, {"microgestures", "microgestures"}},
          {"fast", {"fast_hand_motion", "low_resource_usage"}, 1, {"fast_hand_motion"}, rate(120)},
          {"frugal", {"low_resource_usage"}, 1, {"low_resource_usage"}, rate(30)},
          {"frame subtraction", {"high_background_illumination"}, 2, {"high_background_illumination"}, subtraction},
          {"a setting that no model is left with",
           {"hand_on_object", "high_background_illumination"},
           3,
           {"hand_on_object"}},
          {"the first of two contradictions",
           {"app_passthrough", "app_immersive"},
           1,
           {"app_passthrough"},
           immersive(false)},
          {"immersive", {"app_immersive"}, 1, {"app_immersive"}, immersive(true)},
          {"a finger option", {"straight_index_fingers"}, 1, {"straight_index_fingers"}, finger},
          {"user input without a model for it", {"user_input"}, 1, {"user_input"}, finger},
          {"an id", {"model_id:4", "hand_on_object"}, 4, {"model_id:4"}},
          {"an id that isn't there", {"model_id:04", "hand_on_object"}, 3, {"hand_on_object"}},
          {"an id that needs frame subtraction", {"model_id:2"}, 2, {"model_id:2"}},
          {"a tag", {"model_tag:dsp"}, 6, {"model_tag:dsp"}},
          {"an empty tag", {"model_tag:"}, 1, {}},
          {"ambient", {"ambient"}, 5, {"ambient"}},
          {"the id of an ambient model", {"model_id:5"}, 5, {"model_id:5"}},
          {"the tag of an ambient model", {"model_tag:ambient"}, 5, {"model_tag:ambient"}},
      });
}

TEST(HintResolver, OffersOnlyWhatTheDeviceCanDo) {
  SelectionAttributes poor;
  poor.frameSubtraction.supported = {false};
  const Names all = {"low_resource_usage",     "fast_hand_motion", "high_background_illumination",
                     "straight_index_fingers", "app_immersive",    "user_input"};
  expect_choices({model(1, {"cpu"})}, poor, {{"nothing", all, 1, {}}});
  // With a model for it, user_input is accepted although the device has no finger option. In the
  // table above it was the other way round: the option alone was enough.
  expect_choices({model(1, {"cpu"}), model(2, {"cpu"}, {"ui_mode"})}, poor, {{"a model", all, 2, {"user_input"}}});
}

TEST(HintResolver, LetsTheDeviceRequireTags) {
  SelectionAttributes wide = device();
  wide.resolution.selected = {640, 480};
  wide.cameraCount.selected = 2;
  // The device's selections act as required tags, here 640x480 and camera_count:2. Model 1 fails
  // by its cameras and model 3 by its size, so even a hint with its id is dropped.
  expect_choices({model(1, {"cpu", "640x480", "camera_count:1"}), model(2, {"cpu", "640x480", "camera_count:2"}),
                  model(3, {"cpu", "320x240", "camera_count:2"})},
                 wide, {{"size and cameras", {"model_id:3"}, 2, {}}});

  SelectionAttributes ambient = device();
  ambient.ambient.selected = true;
  // The hint list was empty: the resolver itself adds ambient, and does so even when no model
  // fits.
  expect_choices({model(1, {"cpu"}), model(2, {"cpu"}, {"ambient"})}, ambient, {{"ambient", {}, 2, {"ambient"}}});
  expect_choices({model(1, {"cpu"})}, ambient, {{"no model for ambient", {}, none, {"ambient"}}});
}

TEST(HintResolver, TakesModelsForFrameSubtractionLastAndAmbientOnesNever) {
  // A model for frame subtraction is used when nothing else is there, though no hint asked for it,
  // and the selected setting stays as it was.
  expect_choices({model(2, {"cpu", "framesub"})}, device(), {{"only frame subtraction", {}, 2, {}}});
  expect_choices({model(5, {"cpu"}, {"ambient"})}, device(), {{"only ambient", {}, none, {}}});
  expect_choices({}, device(), {{"no candidate", {"low_resource_usage"}, none, {}}});
}

TEST(HintResolver, BreaksTiesByCostThenFeaturesThenId) {
  const auto chosen = [](const std::vector<ModelInfo>& models) {
    return HintResolver::tiebreakModelSelection(models)->model_id;
  };
  // Two features unknown to the costs weigh as much as one.
  EXPECT_EQ(chosen({model(1, {"cpu", "framesub"}, {"ui_mode"}), model(2, {"dsp"}, {"new"}),
                    model(3, {"cpu"}, {"ui_mode", "featured"})}),
            1);
  // Equal in cost, so the smaller number of features decides. By id alone, model 1 would have won.
  EXPECT_EQ(chosen({model(1, {"cpu"}, {"new", "newer"}), model(0, {"cpu"}, {"new"})}), 0);
  // Cost and number of features are equal, so the highest id wins.
  EXPECT_EQ(chosen({model(5, {"cpu"}), model(9, {"cpu"}), model(-1, {"cpu"})}), 9);

  // Has to exist before the call whose message it is to catch.
  CapturedLog log;
  HintResolver::tiebreakModelSelection({model(7, {"cpu"}, {"hand-on-object", "new", "newer"})});
  EXPECT_THAT(log.messages(), Contains("Tiebreak selected model hands-7.zdat with cost 100"));
  EXPECT_FALSE(HintResolver::tiebreakModelSelection({}));
}

}  // namespace
}  // namespace zell
