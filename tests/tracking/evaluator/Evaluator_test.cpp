#include "tracking/evaluator/Evaluator.h"

#include <gmock/gmock.h>

#include <atomic>
#include <stdexcept>
#include <string>
#include <thread>

#include "calibration/FlatCalibration.h"
#include "tests/CapturedLog.h"
#include "tests/ScopedEnvironment.h"
#include "tests/TemporaryDirectory.h"
#include "tests/models/HandModel.h"
#include "wire/telemetry/TelemetryHost.h"

namespace zell {
namespace {

using test_models::HandModel;
using testing::Each;
using testing::ElementsAre;
using testing::FloatNear;
using testing::HasSubstr;
using testing::Optional;
using testing::Pair;
using testing::Pointwise;
using testing::SizeIs;

// Other programs sweep the libraries of their models out of the common temporary directory.
struct OwnTemporaryDirectory : testing::Environment {
  const TemporaryDirectory directory;
  const ScopedEnvironment environment{{{"TMPDIR", directory.path()}}};
};
const auto* const own_temporary_directory = testing::AddGlobalTestEnvironment(new OwnTemporaryDirectory);

using Frames = std::vector<std::shared_ptr<const ImageFrame>>;

std::shared_ptr<const Calibration> calibration(std::vector<float> values) {
  return std::make_shared<FlatCalibration>(std::move(values), "flat");
}

// The images of two cameras, each of one brightness.
std::shared_ptr<const ImageFrame> frame(const HandModel& model, uint8_t left, uint8_t right,
                                        std::vector<uint32_t> exposure = {}) {
  cv::Mat image(2 * model.height, model.width, CV_8UC1);
  image.rowRange(0, model.height).setTo(left);
  image.rowRange(model.height, 2 * model.height).setTo(right);
  std::vector<uint32_t> gain, alpha;
  for (const uint32_t value : exposure) gain.push_back(value + 1), alpha.push_back(value + 2);
  return std::make_shared<ImageFrame>(std::move(image), false, 2, std::move(exposure), std::move(gain),
                                      std::move(alpha));
}

std::unique_ptr<Evaluator> create(const Model& model, const StageParameters& parameters = {}) {
  return Evaluator::create(calibration({7}), model, parameters, false);
}

std::vector<float> moved_hand(bool left, float brightness) {
  const auto resting = test_models::resting_joints(left);
  std::vector<float> joints(resting.begin(), resting.end());
  for (size_t x = 0; x < joints.size(); x += 3) joints[x] += brightness / 1000;
  return joints;
}

class EveryHandModel : public testing::TestWithParam<std::pair<const char*, HandModel>> {};

TEST_P(EveryHandModel, MakesTheHandsThatItsInputsDictate) {
  const HandModel& model = GetParam().second;
  const auto evaluator = create(model.model(), {{"init_threshold", 0.25f}});
  ASSERT_TRUE(evaluator);
  // The first run was that of the creation.
  for (const float earlier_runs : {1, 2}) {
    const EvaluatorOutput output = evaluator->getOutput({frame(model, 51, 204)}, nullptr);
    const PoseData& pose = *output.pose;
    EXPECT_THAT(pose.left_joints(), Pointwise(FloatNear(1e-5f), moved_hand(true, 51)));
    EXPECT_THAT(pose.right_joints(), Pointwise(FloatNear(1e-5f), moved_hand(false, 204)));
    EXPECT_EQ(pose.left_present()[0], 0);
    EXPECT_NEAR(pose.right_present()[0], 0.55, 1e-5);
    EXPECT_THAT(pose.left_scalar(), ElementsAre(earlier_runs));
    EXPECT_THAT(pose.right_scalar(), ElementsAre(7));
    EXPECT_THAT(pose.left_joint_scalar(), ElementsAre(0.25f));
    EXPECT_THAT(pose.right_joint_scalar(), ElementsAre(test_models::default_kill_threshold));

    EXPECT_THAT(output.gestures, Optional(Pair(0u, 1u)));
    ASSERT_THAT(output.patches, SizeIs(1));
    EXPECT_THAT(output.patches[0].shape, ElementsAre(1, 4, 4, 1));
    const auto* pixels = static_cast<const float*>(output.patches[0].data);
    EXPECT_THAT(std::vector<float>(pixels, pixels + 16), Each(FloatNear(204, 1e-2f)));
  }
}

HandModel of_layout(const char* format, test_models::TensorType type) {
  HandModel model;
  model.width = 48;
  model.image_format = format;
  model.image_type = type;
  return model;
}

HandModel in_two_stages() {
  HandModel model;
  model.two_stages = true;
  model.calibration_values = 14;
  return model;
}

HandModel of_libraries(int generation, bool two_stages) {
  HandModel model;
  model.aot_generation = generation;
  model.two_stages = two_stages;
  return model;
}

INSTANTIATE_TEST_SUITE_P(
    Evaluator, EveryHandModel,
    testing::Values(std::pair("one_stage", HandModel()), std::pair("two_stages", in_two_stages()),
                    std::pair("nhwc_bytes", of_layout("stereo_nhwc_var", test_models::TensorType::UINT8)),
                    std::pair("nchw_floats", of_layout("stereo_nchw_var", test_models::TensorType::FLOAT32)),
                    std::pair("nchw_bytes", of_layout("stereo_nchw_var", test_models::TensorType::UINT8)),
                    std::pair("aot1_one_stage", of_libraries(1, false)),
                    std::pair("aot1_two_stages", of_libraries(1, true)),
                    std::pair("aot2_one_stage", of_libraries(2, false)),
                    std::pair("aot2_two_stages", of_libraries(2, true))),
    [](const auto& test) { return std::string(test.param.first); });

TEST(Evaluator, ResizesTheImageInputToTheModelsResolution) {
  HandModel small;
  small.width = small.height = 8;
  const HandModel large;
  const auto evaluator = create(large.model(small.files()));
  ASSERT_TRUE(evaluator);
  const auto output = evaluator->getOutput({frame(large, 100, 200)}, nullptr);
  EXPECT_THAT(output.pose->left_joints(), Pointwise(FloatNear(1e-5f), moved_hand(true, 100)));
}

TEST(Evaluator, SubtractsDarkFrames) {
  HandModel model;
  model.frame_subtraction = true;
  const auto evaluator = create(model.model());
  ASSERT_TRUE(evaluator);
  EXPECT_TRUE(evaluator->usesFrameSubtraction());

  const auto dark = frame(model, 1, 2, {10, 20});
  const auto lit = frame(model, 100, 200, {30, 40});
  const auto output = evaluator->getOutput({dark, lit, dark}, nullptr);
  EXPECT_THAT(output.pose->right_joints(), Pointwise(FloatNear(1e-5f), moved_hand(false, 200)));
  EXPECT_THAT(output.pose->left_box()[0], ElementsAre(30, 31, 32, 0));
  EXPECT_THAT(output.pose->right_box()[0], ElementsAre(40, 41, 42, 0));

  EXPECT_THROW(evaluator->getOutput({dark, lit}, nullptr), std::runtime_error);
  const auto too_many_values = frame(model, 1, 2, std::vector<uint32_t>(7));
  EXPECT_THROW(evaluator->getOutput({dark, lit, too_many_values}, nullptr), std::runtime_error);
}

TEST(Evaluator, RefusesFramesOfAnotherSize) {
  const HandModel model;
  const auto evaluator = create(model.model());
  ASSERT_TRUE(evaluator);
  EXPECT_THROW(evaluator->getOutput({}, nullptr), std::exception);
  HandModel other;
  other.width = 32;
  EXPECT_THROW(evaluator->getOutput({frame(other, 1, 2)}, nullptr), std::runtime_error);
  const auto one_camera =
      std::make_shared<ImageFrame>(cv::Mat(model.height, model.width, CV_8UC1), false, uint8_t{1},
                                   std::vector<uint32_t>(), std::vector<uint32_t>(), std::vector<uint32_t>());
  EXPECT_THROW(evaluator->getOutput({one_camera}, nullptr), std::runtime_error);
}

TEST(Evaluator, KnowsTheThresholdsOfEveryKindOfModel) {
  for (const HandModel& model : {HandModel(), of_libraries(1, false), of_libraries(2, true)}) {
    const auto evaluator = create(model.model(), {{"init_threshold", 0.4f}, {"kill_threshold", 0.2f}});
    ASSERT_TRUE(evaluator);
    EXPECT_EQ(evaluator->getInitThreshold(), 0.4f);
    EXPECT_EQ(evaluator->getKillThreshold(), 0.2f);
  }
}

TEST(Evaluator, TakesThresholdsOverWithTheNextFrameButOne) {
  const HandModel model;
  const auto evaluator = create(model.model());
  ASSERT_TRUE(evaluator);
  EXPECT_EQ(evaluator->getInitThreshold(), test_models::default_init_threshold);
  EXPECT_EQ(evaluator->getKillThreshold(), test_models::default_kill_threshold);
  evaluator->setInitThreshold(0.9f);
  evaluator->setInitThreshold(0.75f);
  evaluator->setKillThreshold(0.5f);
  const Frames frames = {frame(model, 100, 100)};
  EXPECT_THAT(evaluator->getOutput(frames, nullptr).pose->left_joint_scalar(),
              ElementsAre(test_models::default_init_threshold));
  const auto output = evaluator->getOutput(frames, nullptr);
  EXPECT_THAT(output.pose->left_joint_scalar(), ElementsAre(0.75f));
  EXPECT_THAT(output.pose->right_joint_scalar(), ElementsAre(0.5f));
  EXPECT_EQ(evaluator->getInitThreshold(), 0.75f);
}

// Tells a new camera pose with every frame.
struct MovingCalibration : FlatCalibration {
  explicit MovingCalibration(ExtrinsicTensorUpdate update) : FlatCalibration({0, 0}, "flat"), update_(update) {}
  std::vector<ExtrinsicTensorUpdate> get_extrinsic_matrices() const override { return {update_}; }
  ExtrinsicTensorUpdate update_;
};

TEST(Evaluator, GivesTheModelTheNewestCalibration) {
  HandModel model;
  model.calibration_values = 2;
  const auto evaluator = create(model.model());
  ASSERT_TRUE(evaluator);
  const auto first_value = [&](const std::shared_ptr<const Calibration>& of_frame = nullptr) {
    return evaluator->getOutput({frame(model, 1, 1)}, of_frame).pose->right_scalar()[0];
  };
  evaluator->setCameraCalibration(calibration({8, 9}));
  EXPECT_EQ(first_value(), 8);
  evaluator->setCameraCalibration(calibration({1, 2, 3}));
  evaluator->setCameraCalibration(nullptr);
  EXPECT_EQ(first_value(), 8);

  EXPECT_EQ(first_value(std::make_shared<MovingCalibration>(ExtrinsicTensorUpdate({5, 6}, 0))), 5);
  for (const int64_t position : {int64_t{-1}, int64_t{1}, int64_t{3}, std::numeric_limits<int64_t>::max()})
    EXPECT_THROW(first_value(std::make_shared<MovingCalibration>(ExtrinsicTensorUpdate({5, 6}, position))),
                 std::runtime_error);
  EXPECT_EQ(first_value(), 5);

  EXPECT_FALSE(Evaluator::create(calibration({1, 2, 3}), model.model(), {}, false));
  EXPECT_FALSE(Evaluator::create(nullptr, model.model(), {}, false));
}

TEST(Evaluator, ShowsNoOldHandsAfterAFailedRun) {
  for (HandModel model : {HandModel(), of_libraries(1, true), of_libraries(2, false)}) {
    model.fails_on_white = true;
    const auto evaluator = create(model.model());
    ASSERT_TRUE(evaluator);
    EXPECT_GT(evaluator->getOutput({frame(model, 200, 200)}, nullptr).pose->left_present()[0], 0);
    const EvaluatorOutput failed = evaluator->getOutput({frame(model, 255, 200)}, nullptr);
    EXPECT_THAT(failed.pose->left_joints(), Each(0));
    EXPECT_THAT(failed.pose->right_present(), ElementsAre(0));
    EXPECT_FALSE(failed.gestures);
    EXPECT_THAT(failed.patches, SizeIs(0));
    EXPECT_GT(evaluator->getOutput({frame(model, 200, 200)}, nullptr).pose->left_present()[0], 0);
  }
}

TEST(Evaluator, LogsAFailureThatComesWithEveryFrameOnce) {
  HandModel model;
  model.fails_on_white = true;
  const auto evaluator = create(model.model());
  ASSERT_TRUE(evaluator);
  CapturedLog log;
  testing::internal::CaptureStderr();
  for (int i = 0; i < 3; ++i) evaluator->getOutput({frame(model, 255, 200)}, nullptr);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");
  EXPECT_THAT(log.messages(),
              ElementsAre(HasSubstr("num_input_elements"), HasSubstr("failed to invoke"), HasSubstr("failed to run")));
}

// The model with one text of a stage's metadata replaced.
Model changed(const HandModel& model, const std::string& file, const std::string& from, const std::string& to) {
  auto files = model.files();
  std::string text(files[file].begin(), files[file].end());
  const size_t position = text.find(from);
  if (position == std::string::npos) throw std::logic_error(from + " is not in " + file);
  text.replace(position, from.size(), to);
  files[file].assign(text.begin(), text.end());
  return model.model(files);
}

TEST(Evaluator, RefusesModelsThatItCannotRun) {
  const HandModel one;
  const HandModel two = in_two_stages();
  struct Case {
    const HandModel& model;
    const char *file, *from, *to;
  };
  const HandModel library = of_libraries(2, true);
  const Case cases[] = {
      {library, "stage0.so", "input_image", "other_image"},
      {library, "stage0.so", "stereo_nchw", "stereo_mono"},
      {library, "stage0.so", "calibration", "other_input"},
      {library, "stage0.so", "GetAOTInterface", "GetNoInterface_"},
      {one, "stage0.json", "stereo_nhwc_var", "mono"},
      {one, "stage0.json", "input_image", "picture"},
      {one, "stage0.json", "hands184", "hands42"},
      {one, "stage0.json", "\"calibration\", \"format\"", "\"optics\", \"format\""},
      {one, "stage0.json", "\"class\": \"init_threshold\"", "\"class\": \"limit\""},
      {one, "stage0.json", "\"value\": \"next_runs\"", "\"value\": \"nothing\""},
      {one, "stage0.json", "\"input\": \"runs\"", "\"input\": \"last_left\""},  // larger than its source
      {one, "stage0.json", "\"inputs\"", "\"ports\""},
      {one, "stage0.tflite", "TFL3", "????"},
      {two, "stage1.json", "\"class\": \"features\"", "\"class\": \"other\""},
  };
  for (const Case& test : cases)
    EXPECT_FALSE(create(changed(test.model, test.file, test.from, test.to))) << test.from << " -> " << test.to;

  EXPECT_FALSE(create(Model("a.zdat", 1, "empty", 2, {64, 64}, "flat", false, false, std::nullopt)));
  for (const int32_t width : {0, -1, 1 << 20}) {
    HandModel model;
    model.width = width;
    EXPECT_FALSE(create(model.model(one.files()))) << width;
  }
  HandModel larger = library;
  larger.width = 65;
  EXPECT_FALSE(create(larger.model(library.files())));
}

TEST(Evaluator, ShowsNoHandsWhenTheRecordIsTooShort) {
  const Model model = changed(HandModel(), "stage0.json", "\"name\": \"hands:0\"", "\"name\": \"next_runs:0\"");
  const auto evaluator = create(model);
  ASSERT_TRUE(evaluator);
  EXPECT_THAT(evaluator->getOutput({frame(HandModel(), 200, 200)}, nullptr).pose->left_joints(), Each(0));
}

TEST(Evaluator, TakesSettingsFromOtherThreadsWhileFramesRun) {
  const HandModel model;
  const auto evaluator = create(model.model());
  ASSERT_TRUE(evaluator);
  std::atomic<bool> done{false};
  std::thread settings([&] {
    for (int i = 0; !done; ++i) {
      evaluator->setInitThreshold(static_cast<float>(i % 2));
      evaluator->setKillThreshold(1);
      evaluator->setCameraCalibration(calibration({static_cast<float>(i % 2)}));
    }
  });
  for (int run = 0; run < 200; ++run) {
    const auto pose = evaluator->getOutput({frame(model, 1, 1)}, nullptr).pose;
    EXPECT_THAT(pose->right_scalar()[0], testing::AnyOf(0, 1, 7));
  }
  done = true;
  settings.join();
}

struct HandPoseWatcher : TelemetryHost, IHandPoseStreaming, std::enable_shared_from_this<HandPoseWatcher> {
  HandPoseWatcher() { SetInstance(this); }
  ~HandPoseWatcher() override { SetInstance(nullptr); }
  void SendHandPoseData(const float* values, size_t count) override { sent.assign(values, values + count); }

  std::shared_ptr<IImageStreaming> GetImageStreaming() override { return nullptr; }
  std::shared_ptr<IPatchStreaming> GetPatchStreaming() override { return nullptr; }
  std::shared_ptr<IHandPoseStreaming> GetHandPoseStreaming() override { return shared_from_this(); }
  std::shared_ptr<INotificationSender> GetNotificationSender() override { return nullptr; }
  std::shared_ptr<IFrameMetricsSender> GetFrameMetricsSender() override { return nullptr; }

  std::vector<float> sent;
};

TEST(Evaluator, CorrectsBonesButStreamsWhatTheModelSaid) {
  const HandModel model;
  const auto evaluator = Evaluator::create(calibration({7}), model.model(), {}, true);
  ASSERT_TRUE(evaluator);
  const auto watcher = std::make_shared<HandPoseWatcher>();
  const auto output = evaluator->getOutput({frame(model, 100, 200)}, nullptr);
  EXPECT_THAT(output.pose->left_joints(), Pointwise(FloatNear(1e-5f), moved_hand(true, 100)));
  ASSERT_THAT(watcher->sent, SizeIs(184));
  EXPECT_EQ(watcher->sent[9], 7);
}

}  // namespace
}  // namespace zell
