#include "tracking/execution/aot/AOTExecutionEngine.h"

#include <gmock/gmock.h>

#include <cstring>
#include <fstream>
#include <functional>

#include "foundation/paths/Directories.h"
#include "tests/CapturedLog.h"
#include "tests/ScopedEnvironment.h"
#include "tests/TemporaryDirectory.h"
#include "tests/models/aot/AotLibrary.h"

namespace zell::aot {
namespace {

using test_models::aot_library;
using test_models::aot_model;
using test_models::aot_tensor;
using testing::Contains;
using testing::ElementsAre;
using testing::ThrowsMessage;

// The libraries are of the kind whose output N is input N, every element one higher, and 8 for an unbound input.
class AOTEngine : public testing::Test {
 protected:
  static void SetUpTestSuite() {
    static const TemporaryDirectory settings;
    static const bool once = (SetUserAccessibleDirectory(settings.path()), true);
    EXPECT_TRUE(once);
  }

  std::shared_ptr<ExecutionEngine> create(int generation, const TestModel& model, const Parameters& parameters = {},
                                          std::optional<int32_t> thread_count = std::nullopt) {
    return create_execution_engine(aot_library("increment", generation, model), tensors_, parameters, thread_count);
  }

  template <typename Element = float>
  std::vector<Element> values(const std::string& identifier) const {
    const Tensor& tensor = tensors_.at(identifier)->tensor;
    const auto* data = static_cast<const Element*>(tensor.data);
    EXPECT_EQ(tensor.element_size, sizeof(Element));
    return {data, data + tensor.element_count};
  }

  template <typename Element = float>
  void fill(const std::string& identifier, const std::vector<Element>& values) {
    const Tensor& tensor = tensors_.at(identifier)->tensor;
    ASSERT_EQ(values.size() * sizeof(Element), tensor.byte_size());
    std::memcpy(tensor.data, values.data(), tensor.byte_size());
  }

  const TemporaryDirectory directory_;
  const ScopedEnvironment environment_{{{"TMPDIR", directory_.path()}}};
  TensorMap tensors_;
};

class EveryAOTGeneration : public AOTEngine, public testing::WithParamInterface<int> {
 protected:
  std::shared_ptr<ExecutionEngine> create(const TestModel& model, const Parameters& parameters = {}) {
    return AOTEngine::create(GetParam(), model, parameters);
  }
};

INSTANTIATE_TEST_SUITE_P(AOT, EveryAOTGeneration, testing::Values(1, 2));

TestTensor floats(const char* tensor_class, int64_t count, const char* format = "f") {
  return aot_tensor(tensor_class, format, AOT_FLOAT32, {count});
}

TestTensor image(const char* tensor_class) {
  return aot_tensor(tensor_class, "mono", AOT_UINT8, {1, 2});
}

TEST_P(EveryAOTGeneration, HandsTensorsFromStageToStage) {
  const auto first = create(aot_model({floats("in", 3), image("picture")}, {floats("between", 3), image("bytes")}));
  const auto second = create(aot_model({floats("between", 3)}, {floats("out", 3)}));
  fill("in|f", {1, 2, 3});
  fill<uint8_t>("picture|mono", {4, 5});
  ASSERT_TRUE(first->invoke() && second->invoke());
  EXPECT_THAT(values("out|f"), ElementsAre(3, 4, 5));
  EXPECT_THAT(values<uint8_t>("bytes|mono"), ElementsAre(5, 6));
  EXPECT_EQ(tensors_.size(), 5u);
}

TEST_P(EveryAOTGeneration, UpdatesAStateInPlace) {
  const auto engine =
      create(aot_model({floats("runs", 1, "state_variable")}, {floats("runs", 1, "state_variable_update")}));
  for (int run = 0; run < 3; ++run) ASSERT_TRUE(engine->invoke());
  EXPECT_THAT(values("runs|state_variable"), ElementsAre(3));
  EXPECT_EQ(get_metadata(engine)->GetUniqueIdentifier("output_3"), "runs|state_variable_update");
}

TEST_P(EveryAOTGeneration, LeavesInputsWithoutAParameterToTheModel) {
  const auto engine =
      create(aot_model({floats("limit", 1, "classifier_threshold"), floats("speed", 1, "filter_parameter"),
                        floats("variance", 1, "variance_threshold")},
                       {floats("a", 1), floats("b", 1), floats("c", 1)}),
             {{"speed", 2.5f}});
  ASSERT_TRUE(engine->invoke());
  EXPECT_THAT(values("a|f"), ElementsAre(8));
  EXPECT_THAT(values("b|f"), ElementsAre(1));
  EXPECT_THAT(values("c|f"), ElementsAre(1));
  const auto metadata = get_metadata(engine);
  EXPECT_TRUE(metadata->UsesModelDefault("limit"));
  EXPECT_FALSE(metadata->UsesModelDefault("speed"));
  EXPECT_EQ(metadata->GetParam("speed"), 2.5f);
  EXPECT_EQ(metadata->GetParam("limit"), 0);
  EXPECT_THAT([&] { metadata->UsesModelDefault("a"); }, ThrowsMessage<std::runtime_error>("No such input tensor: a"));
}

TEST_P(EveryAOTGeneration, ReadsCameraImagesWhereTheyAre) {
  const auto engine =
      create(aot_model({image("input_image_1"), image("input_image_0")}, {image("of_camera_1"), image("of_camera_0")}));
  EXPECT_EQ(engine->input_image_mode(), 2);
  const uint8_t left[] = {1, 2}, right[] = {3, 4};
  engine->set_input_images({left, right});
  ASSERT_TRUE(engine->invoke());
  EXPECT_THAT(values<uint8_t>("of_camera_0|mono"), ElementsAre(2, 3));
  EXPECT_THAT(values<uint8_t>("of_camera_1|mono"), ElementsAre(4, 5));
  EXPECT_THAT(
      [&] {
        engine->set_input_images({left, right, left});
      },
      ThrowsMessage<std::runtime_error>(
          "Mismatch between number of input tensors (2) and number of images given to the model (3)"));

  EXPECT_EQ(create(aot_model({image("input_image")}, {}))->input_image_mode(), 1);
  EXPECT_EQ(create(aot_model({image("picture")}, {}))->input_image_mode(), 0);
  const uint8_t bytes[] = {1};
  const auto takes_floats = create(aot_model({floats("input_image", 1)}, {}));
  EXPECT_THROW(takes_floats->set_input_images({bytes}), std::runtime_error);
}

TEST_P(EveryAOTGeneration, RefusesTensorsThatDontFit) {
  const TestTensor odd_kind = aot_tensor("odd", "f", 5, {1});
  const std::string failed = "failed to initialise AOTv" + std::to_string(GetParam()) + " execution engine";
  const std::pair<TestModel, std::string> cases[] = {
      {aot_model({floats("a", 2), floats("a", 3)}, {}), "Incorrect tensor size"},
      {aot_model({floats("b", -2)}, {}), "Incorrect tensor size"},
      {aot_model({floats("c", int64_t{1} << 32)}, {}), "Incorrect tensor size"},
      {aot_model({aot_tensor("d", "f", AOT_UINT8, {65536, 65536, 65536, 65536})}, {}), "Incorrect tensor size"},
      {aot_model({floats("e", 1), aot_tensor("e", "f", AOT_UINT8, {4})}, {}), failed},
      {aot_model({odd_kind}, {}), failed},
      {aot_model({image("input_image_0"), image("input_image")}, {}),
       "If an un-numbered input tensor class is given, there can be no others"},
      {aot_model({image("input_image"), image("input_image_0")}, {}),
       "Combined image input tensor class has already been added, there cannot be any numbered ones"},
      {aot_model({image("input_image_x")}, {}), "Malformed input tensor class name: input_image_x"},
      {aot_model({image("input_images")}, {}), "Malformed input tensor class name: input_images"},
      {aot_model({image("input_image_")}, {}), "Malformed input tensor class name: input_image_"},
      {aot_model({image("input_image_1"), image("input_image_01")}, {}),
       "Tried to assign an index to the same input image tensor twice"},
      {aot_model({image("input_image_0"), image("input_image_2")}, {}),
       "The numbers of the input image tensors have gaps"},
  };
  for (const auto& test : cases) EXPECT_THAT([&] { create(test.first); }, ThrowsMessage<std::exception>(test.second));
  EXPECT_THROW(create(aot_model({image("input_image_99999999999")}, {})), std::out_of_range);
  EXPECT_TRUE(std::filesystem::is_empty(directory_.path()));

  tensors_.clear();
  EXPECT_FALSE(create(aot_model({}, {odd_kind}))->invoke());
}

TEST_P(EveryAOTGeneration, SaysWhenARunFails) {
  TestModel failing = aot_model({floats("in", 1)}, {floats("out", 1)});
  std::strcpy(failing.failing_call, "run");
  EXPECT_FALSE(create(failing)->invoke());
}

TEST_P(EveryAOTGeneration, KeepsItsShapesButFollowsReplacedBuffers) {
  const auto engine = create(aot_model({floats("in", 4)}, {floats("out", 4)}));
  EXPECT_TRUE(engine->reshape_tensor("in|f", {4}, tensors_));
  EXPECT_FALSE(engine->reshape_tensor("in|f", {2, 2}, tensors_));
  EXPECT_FALSE(engine->reshape_tensor("none", {4}, tensors_));

  tensors_["in|f"] = make_tensor({2, 2}, ElementType::Float32);
  tensors_["out|f"] = make_tensor({2, 2}, ElementType::Float32);
  fill("in|f", {1, 2, 3, 4});
  ASSERT_TRUE(engine->invoke());
  EXPECT_THAT(values("out|f"), ElementsAre(2, 3, 4, 5));
  for (const char* identifier : {"in|f", "out|f"}) {
    const auto fitting = std::exchange(tensors_[identifier], make_tensor({3}, ElementType::Float32));
    EXPECT_FALSE(engine->invoke());
    tensors_[identifier] = make_tensor({4}, ElementType::Int32);
    EXPECT_FALSE(engine->invoke());
    tensors_[identifier] = fitting;
    EXPECT_TRUE(engine->invoke());
  }
}

TEST_F(AOTEngine, RefusesLibrariesThatItCannotUse) {
  const TestModel good = aot_model({}, {});
  const auto of_version = [&](int32_t version) {
    TestModel other = good;
    other.version = version;
    return other;
  };
  const auto failing = [&](const char* call) {
    TestModel other = good;
    std::strcpy(other.failing_call, call);
    return other;
  };
  const struct {
    int generation;
    TestModel model;
    const char* message;
  } cases[] = {
      {1, of_version(3), "AOT model reported unknown ABI version"},
      {2, of_version(2), "AOT API version error, expected 3, got 2"},
      {1, failing("init_model_state"), "failed to initialise AOTv1 execution engine"},
      {2, failing("GetAOTInterface"), "failed to initialise AOTv2 execution engine"},
      {2, failing("initialize_model_state"), "failed to initialise AOTv2 execution engine"},
  };
  for (const auto& test : cases)
    EXPECT_THAT([&] { create(test.generation, test.model); }, ThrowsMessage<std::runtime_error>(test.message));
  EXPECT_TRUE(create(1, of_version(1)));

  // Libraries that export another function in place of one that we need.
  const struct {
    int generation;
    std::string function;
    const char* message;
  } incomplete[] = {
      {1, "get_abi_version", "Library is probably not an AOT model"},
      {1, "set_uint8_input", "failed to initialise AOTv1 execution engine"},
      {2, "GetAOTInterface", "failed to initialise AOTv2 execution engine"},
  };
  for (const auto& test : incomplete) {
    auto bytes = aot_library("increment", test.generation);
    const auto& name = test.function;
    for (auto at = bytes.begin(); (at = std::search(at, bytes.end(), name.begin(), name.end())) != bytes.end();)
      *at = 'X';
    EXPECT_THAT([&] { create_execution_engine(bytes, tensors_, {}, std::nullopt); },
                ThrowsMessage<std::runtime_error>(test.message));
  }
  EXPECT_TRUE(std::filesystem::is_empty(directory_.path()));
}

TEST_F(AOTEngine, LogsCallsThatFailAndGoesOn) {
  TestModel failing = aot_model({image("input_image")}, {floats("out", 1)});
  std::strcpy(failing.failing_call, "set_u8_input");
  CapturedLog log;
  EXPECT_TRUE(create(2, failing)->invoke());
  EXPECT_THAT(log.messages(), Contains("AOTv2 set_u8_input failed with return code: 5"));
}

// What the second generation is told when its state is made.
TEST_F(AOTEngine, PassesOptionsAccordingToTheLibrarysCapabilities) {
  const auto messages = [&](uint32_t capabilities, std::optional<int32_t> thread_count) {
    TestModel asking = aot_model({}, {});
    asking.capabilities = capabilities;
    CapturedLog log;
    create(2, asking, {}, thread_count);
    return log.messages();
  };
  const std::string cut(254, '0'), last = "Initialised AOTv2 execution engine";
  EXPECT_THAT(messages(0, 3), ElementsAre(last));
  EXPECT_THAT(messages(5, 70000), ElementsAre("option 4 ''", "4464 threads", cut, last));
  EXPECT_THAT(messages(1, std::nullopt), ElementsAre("2 threads", cut, last));

  const std::pair<const char*, const char*> cases[] = {{"\"4 or so\"", "4 threads"}, {"1.9", "1 threads"},
                                                       {"true", "1 threads"},        {"[7]", "0 threads"},
                                                       {"null", "0 threads"},        {"}", "3 threads"}};
  for (const auto& [value, threads] : cases) {
    std::ofstream(GetHandTrackerConfigPath()) << "{\"num_model_cpu_threads\": " << value << "}";
    EXPECT_THAT(messages(1, 3), ElementsAre(threads, cut, last)) << value;
  }
}

}  // namespace
}  // namespace zell::aot
