#include "tracking/execution/tflite/TFLiteExecutionEngine.h"

#include <gmock/gmock.h>

#include "tests/models/TfliteWriter.h"

namespace zell::tflite {
namespace {

using test_models::TensorType;
using test_models::TfliteWriter;
using testing::ElementsAre;

std::shared_ptr<ITensorMetadata> metadata(const std::string& text) {
  return create_metadata({text.begin(), text.end()});
}

// A tensor that no metadata describes goes by its own name.
std::shared_ptr<ITensorMetadata> no_metadata() {
  return metadata("{}");
}

std::vector<float> floats(const TensorMap& tensors, const std::string& identifier) {
  const Tensor& tensor = tensors.at(identifier)->tensor;
  const auto* values = static_cast<const float*>(tensor.data);
  return {values, values + tensor.element_count};
}

void fill(const TensorMap& tensors, const std::string& identifier, const std::vector<float>& values) {
  const Tensor& tensor = tensors.at(identifier)->tensor;
  ASSERT_LE(values.size() * sizeof(float), tensor.byte_size());
  std::copy(values.begin(), values.end(), static_cast<float*>(tensor.data));
}

// sum = in + 1, for an input of any shape
std::vector<uint8_t> increment(const std::string& in, const std::string& out, const TfliteWriter::Shape& shape) {
  TfliteWriter writer;
  const auto input = writer.input(in, shape);
  return writer.finish({writer.add(out, shape, input, writer.constant({1}, std::vector<float>{1}))});
}

TEST(TFLiteExecutionEngine, HandsTensorsFromStageToStageWithoutACopy) {
  TensorMap tensors;
  const auto first = TFLiteExecutionEngine::create(
      increment("a", "b", {1, 3}), metadata(R"({"inputs": [{"name": "a:0", "class": "in", "format": "f"}],
          "outputs": [{"name": "b", "class": "between", "format": "f"}]})"),
      tensors);
  const auto second = TFLiteExecutionEngine::create(
      increment("c", "d", {1, 3}), metadata(R"({"inputs": [{"name": "c", "class": "between", "format": "f"}],
          "outputs": [{"name": "d", "class": "out", "format": "f"}]})"),
      tensors);
  ASSERT_TRUE(first && second);
  EXPECT_EQ(tensors.size(), 3u);
  for (const float start : {1.0f, 5.0f}) {
    fill(tensors, "in|f", {start, 2, 3});
    ASSERT_TRUE(first->invoke() && second->invoke());
    EXPECT_THAT(floats(tensors, "out|f"), ElementsAre(start + 2, 4, 5));
  }
}

TEST(TFLiteExecutionEngine, UpdatesAStateInPlace) {
  TensorMap tensors;
  const auto engine = TFLiteExecutionEngine::create(
      increment("old", "new", {1, 2}), metadata(R"({"inputs": [{"name": "old", "class": "state", "format": "f"}],
          "outputs": [{"name": "new", "class": "state", "format": "f"}]})"),
      tensors);
  ASSERT_TRUE(engine);
  for (int run = 0; run < 3; ++run) ASSERT_TRUE(engine->invoke());
  EXPECT_THAT(floats(tensors, "state|f"), ElementsAre(3, 3));
}

TEST(TFLiteExecutionEngine, KeepsAStateUntilTheWholeNetworkHasReadIt) {
  TfliteWriter writer;
  const auto old_state = writer.input("old", {1, 1});
  const auto new_state = writer.add("new", {1, 1}, old_state, writer.constant({1}, std::vector<float>{1}));
  const auto sum = writer.add("sum", {1, 1}, old_state, new_state);
  TensorMap tensors;
  const auto engine = TFLiteExecutionEngine::create(
      writer.finish({new_state, sum}), metadata(R"({"inputs": [{"name": "old", "class": "state", "format": "f"}],
          "outputs": [{"name": "new", "class": "state", "format": "f"}, {"name": "sum", "class": "sum", "format": "f"}]})"),
      tensors);
  ASSERT_TRUE(engine);
  for (const float expected : {1.0f, 3.0f, 5.0f}) {
    ASSERT_TRUE(engine->invoke());
    EXPECT_THAT(floats(tensors, "sum|f"), ElementsAre(expected));
  }
}

TEST(TFLiteExecutionEngine, RefusesWhatItCannotRun) {
  const auto model_with_input = [](TensorType type) {
    TfliteWriter writer;
    return writer.finish({writer.input("in", {1, 2}, type)});
  };
  TensorMap tensors;
  EXPECT_FALSE(TFLiteExecutionEngine::create({}, no_metadata(), tensors));
  EXPECT_FALSE(TFLiteExecutionEngine::create(std::vector<uint8_t>(1000, 0x5a), no_metadata(), tensors));
  EXPECT_FALSE(TFLiteExecutionEngine::create(model_with_input(TensorType::STRING), no_metadata(), tensors));
  EXPECT_FALSE(TFLiteExecutionEngine::create(model_with_input(TensorType::BOOL), no_metadata(), tensors));
  EXPECT_TRUE(TFLiteExecutionEngine::create(model_with_input(TensorType::FLOAT32), no_metadata(), tensors));
  // A later stage says that the same tensor has another size.
  EXPECT_FALSE(TFLiteExecutionEngine::create(increment("in", "out", {1, 3}), no_metadata(), tensors));

  TfliteWriter reads_nothing;
  const auto known = reads_nothing.input("known", {1, 2});
  constexpr int32_t unknown = 40;
  EXPECT_FALSE(TFLiteExecutionEngine::create(reads_nothing.finish({reads_nothing.add("sum", {1, 2}, known, unknown)}),
                                             no_metadata(), tensors));

  TfliteWriter unnamed;
  const auto file = unnamed.finish({unnamed.input("", {1})});
  EXPECT_THROW(TFLiteExecutionEngine::create(file, no_metadata(), tensors), std::runtime_error);
}

TEST(TFLiteExecutionEngine, RunsModelsWithResultsThatNobodyReads) {
  TfliteWriter writer;
  const auto input = writer.input("in", {1, 2}), one = writer.constant({1}, std::vector<float>{1});
  writer.add("unread", {1, 2}, input, one);
  const auto file = writer.finish({writer.add("out", {1, 2}, input, one)});
  TensorMap tensors;
  const auto engine = TFLiteExecutionEngine::create(file, no_metadata(), tensors);
  ASSERT_TRUE(engine && engine->invoke());
  EXPECT_THAT(floats(tensors, "out"), ElementsAre(1, 1));
}

TEST(TFLiteExecutionEngine, RunsModelsWithBranches) {
  TfliteWriter writer;
  const auto adds = [&writer](float value) {
    return [&writer, value] {
      return writer.add("sum", {1, 2}, writer.input("a", {1, 2}), writer.constant({1}, std::vector<float>{value}));
    };
  };
  const auto choice = writer.cast("choice", writer.input("which", {1}, TensorType::INT32), TensorType::BOOL);
  const auto file = writer.finish({writer.either("out", choice, writer.input("in", {1, 2}), adds(1), adds(5))});
  TensorMap tensors;
  const auto engine = TFLiteExecutionEngine::create(file, no_metadata(), tensors);
  ASSERT_TRUE(engine && engine->invoke());
  EXPECT_THAT(floats(tensors, "out"), ElementsAre(5, 5));
  tensors.at("which")->tensor.set_element(0, 1);
  ASSERT_TRUE(engine->invoke());
  EXPECT_THAT(floats(tensors, "out"), ElementsAre(1, 1));
}

TEST(TFLiteExecutionEngine, ReadsTheStateOfRecurrentCellsFromItsBuffer) {
  TfliteWriter writer;
  const auto other = writer.mean("other", {1}, writer.input("picture", {1, 2}), {1});
  const auto activations = writer.input("activations", {1, 2}), state = writer.input("state", {1, 2});
  const auto file = writer.finish({other, writer.lstm("out", writer.input("in", {1, 1}), activations, state)});
  TensorMap tensors;
  const auto engine = TFLiteExecutionEngine::create(file, no_metadata(), tensors);
  ASSERT_TRUE(engine && engine->reshape_tensor("picture", {1, 3}, tensors));
  ASSERT_TRUE(engine->invoke());
  EXPECT_THAT(floats(tensors, "out"), ElementsAre(0, 0));
  fill(tensors, "state", {1, 2});
  ASSERT_TRUE(engine->invoke());
  EXPECT_THAT(floats(tensors, "out"), ElementsAre(testing::Gt(0.2f), testing::Gt(0.3f)));
}

TEST(TFLiteExecutionEngine, SurvivesDamagedModels) {
  const std::vector<uint8_t> good = increment("in", "out", {1, 3});
  for (size_t position = 0; position < good.size(); position += 3) {
    std::vector<uint8_t> damaged = good;
    damaged[position] ^= 0xff;
    TensorMap tensors;
    try {
      const auto engine = TFLiteExecutionEngine::create(damaged, no_metadata(), tensors);
      if (engine) engine->invoke();
    } catch (const std::exception&) {
    }
  }
}

// mean = the brightness of a picture of any size
std::vector<uint8_t> average() {
  TfliteWriter writer;
  return writer.finish({writer.mean("mean", {1, 2}, writer.input("picture", {1, 2, 2, 2}), {1, 2})});
}

TEST(TFLiteExecutionEngine, ReshapesAnInputThatAnotherStageSharesWithIt) {
  TensorMap tensors;
  const auto first = TFLiteExecutionEngine::create(average(), no_metadata(), tensors);
  const auto second = TFLiteExecutionEngine::create(average(), no_metadata(), tensors);
  ASSERT_TRUE(first && second);
  tensors["also"] = tensors.at("picture");
  ASSERT_TRUE(second->invoke());

  const auto before = tensors.at("picture");
  EXPECT_TRUE(first->reshape_tensor("picture", {1, 2, 2, 2}, tensors));
  EXPECT_EQ(tensors.at("picture"), before);
  EXPECT_FALSE(first->reshape_tensor("nothing", {1}, tensors));

  ASSERT_TRUE(first->reshape_tensor("picture", {1, 64, 32, 2}, tensors));
  EXPECT_THAT(tensors.at("picture")->tensor.shape, ElementsAre(1, 64, 32, 2));
  EXPECT_EQ(tensors.at("also"), tensors.at("picture"));
  std::vector<float> picture(64 * 32 * 2, 3);
  for (size_t i = 1; i < picture.size(); i += 2) picture[i] = 8;
  fill(tensors, "picture", picture);
  for (const auto& engine : {first, second}) {
    fill(tensors, "mean", {0, 0});
    ASSERT_TRUE(engine->invoke());
    EXPECT_THAT(floats(tensors, "mean"), ElementsAre(3, 8));
  }
}

TEST(TFLiteExecutionEngine, DoesNotRunWhenAnOutputHasOutgrownItsBuffer) {
  TensorMap tensors;
  const auto engine = TFLiteExecutionEngine::create(increment("in", "out", {1, 2}), no_metadata(), tensors);
  ASSERT_TRUE(engine && engine->invoke());
  EXPECT_FALSE(engine->reshape_tensor("in", {1, 5000}, tensors));
  EXPECT_FALSE(engine->invoke());
  EXPECT_TRUE(engine->reshape_tensor("in", {1, 2}, tensors));
  EXPECT_TRUE(engine->invoke());
}

TEST(TFLiteExecutionEngine, FetchesOutputsThatTheLibraryKeepsElsewhere) {
  TfliteWriter writer;
  const auto shape = writer.input("shape", {2}, TensorType::INT32);
  const auto values =
      writer.add("sum", {1, 4}, writer.input("in", {1, 4}), writer.constant({1}, std::vector<float>{1}));
  const auto constant = writer.constant({1, 2}, std::vector<float>{6, 7});
  const auto file = writer.finish({writer.reshape("out", {1, 4}, values, shape), constant});

  TensorMap tensors;
  const auto engine = TFLiteExecutionEngine::create(file, no_metadata(), tensors);
  ASSERT_TRUE(engine);
  EXPECT_FALSE(engine->invoke());  // a shape of 0 x 0 for 4 values

  Tensor& wanted = tensors.at("shape")->tensor;
  for (const float start : {1.0f, 2.0f}) {
    fill(tensors, "in", {start, 2, 3, 4});
    wanted.set_element(0, 2);
    wanted.set_element(1, 2);
    ASSERT_TRUE(engine->invoke());
    EXPECT_THAT(floats(tensors, "out"), ElementsAre(start + 1, 3, 4, 5));
    EXPECT_THAT(floats(tensors, "constant"), ElementsAre(6, 7));
  }
}

TEST(TFLiteExecutionEngine, PassesInputsOnAsOutputsThatOnlyTheMetadataKnows) {
  TensorMap tensors;
  const auto engine = TFLiteExecutionEngine::create(
      increment("in", "out", {1, 2}), metadata(R"({"inputs": [{"name": "in", "class": "a", "format": "f"}],
          "outputs": [{"name": "in", "class": "b", "format": "f"}, {"name": "lost", "class": "c", "format": "f"}]})"),
      tensors);
  ASSERT_TRUE(engine);
  EXPECT_EQ(tensors.at("a|f"), tensors.at("b|f"));
  EXPECT_EQ(tensors.count("c|f"), 0u);
}

TEST(TFLiteExecutionEngine, TakesNoImagePointers) {
  TensorMap tensors;
  const auto engine = TFLiteExecutionEngine::create(average(), no_metadata(), tensors);
  ASSERT_TRUE(engine);
  EXPECT_EQ(engine->input_image_mode(), 1);
  EXPECT_THROW(engine->set_input_images({}), std::runtime_error);
}

}  // namespace
}  // namespace zell::tflite
