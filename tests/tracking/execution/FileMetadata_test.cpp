#include "tracking/execution/FileMetadata.h"

#include <gmock/gmock.h>

#include <stdexcept>

namespace zell {
namespace {

using testing::ElementsAre;
using testing::Field;
using testing::IsEmpty;
using testing::Pair;

constexpr auto input = TensorDirection::Input;
constexpr auto output = TensorDirection::Output;

FileMetadata read(const std::string& text) {
  return {{text.begin(), text.end()}, true};
}

auto named(const char* name) {
  return Field(&TensorDescription::name, name);
}

TEST(FileMetadata, FindsTensorsByClassFormatAndName) {
  const FileMetadata metadata = read(R"({
      "inputs": [{"name": "cam:0", "class": "input_image", "format": "stereo"},
                 {"name": "cam", "class": "input_image_1", "format": "stereo"},
                 {"name": "unused", "format": "f"}],
      "outputs": [{"name": "hands", "class": "hand_data", "format": "hands184"}]})");
  EXPECT_THAT(metadata.GetTensorDescriptions(input), ElementsAre(named("cam"), named("cam")));
  EXPECT_THAT(metadata.GetTensorsByClassPrefix("input_image", input), ElementsAre(named("cam"), named("cam")));
  EXPECT_THAT(metadata.GetTensorsByClassPrefix("", output), ElementsAre(named("hands")));
  EXPECT_EQ(metadata.GetTensors("input_image", input).size(), 1u);
  EXPECT_EQ(metadata.GetTensorsByFormat("stereo", input).size(), 2u);
  EXPECT_THAT(metadata.GetTensorsByFormat("stereo", output), IsEmpty());

  EXPECT_EQ(metadata.GetUniqueIdentifier("cam:1"), "input_image|stereo");
  EXPECT_EQ(metadata.GetUniqueIdentifier("unused"), "|f");
  EXPECT_EQ(metadata.GetUniqueIdentifier("hands"), "hand_data|hands184");
  EXPECT_EQ(metadata.GetUniqueIdentifier("other:0"), "other");
}

TEST(FileMetadata, KnowsParameters) {
  const FileMetadata metadata = read(R"({"arg_dict": {"text": "0.5 m", "on": true, "list": [1], "whole": 3,
      "filter_palm_vel": 9}})");
  EXPECT_FLOAT_EQ(metadata.GetParam("filter_palm_vel"), 0.3f);
  const std::pair<const char*, float> cases[] = {{"text", 0.5f}, {"on", 1}, {"list", 0}, {"whole", 3}, {"none", 0}};
  for (const auto& [name, value] : cases) EXPECT_EQ(metadata.GetParam(name), value) << name;
}

TEST(FileMetadata, KnowsTheListsOfStateTensors) {
  const FileMetadata metadata = read(R"({"manual_update": [{"input": "a", "value": "x"}, {"input": "a", "value": "y"}],
      "manual_init": [{"input": "b"}]})");
  EXPECT_THAT(metadata.GetInputList("manual_update"), ElementsAre("a", "a"));
  EXPECT_THAT(metadata.GetInputList("manual_init"), ElementsAre("b"));
  EXPECT_THAT(metadata.GetInputValueMap("manual_update"), ElementsAre(Pair("a", "y")));
  EXPECT_THROW(metadata.GetInputValueMap("manual_init"), std::exception);
}

TEST(FileMetadata, DescribesNothingWhenTheFileIsNoJson) {
  for (const char* text : {"", "{", "[]", "7"}) {
    const FileMetadata metadata = read(text);
    EXPECT_THAT(metadata.GetTensorDescriptions(input), IsEmpty());
    EXPECT_THAT(metadata.GetInputList("manual_init"), IsEmpty());
    EXPECT_EQ(metadata.GetUniqueIdentifier("cam:0"), "cam");
    EXPECT_FLOAT_EQ(metadata.GetParam("filter_palm_base"), 0.06f);
    EXPECT_THROW(metadata.GetParam("other"), std::runtime_error);
  }
}

TEST(FileMetadata, ThrowsForMalformedEntriesOnlyWhenAsked) {
  const FileMetadata metadata = read(R"({"inputs": [{"name": "a", "class": "c"}], "outputs": 5, "manual_init": {}})");
  EXPECT_THROW(metadata.GetTensorDescriptions(input), std::exception);
  EXPECT_THROW(metadata.GetTensors("c", input), std::exception);
  EXPECT_THAT(metadata.GetTensorDescriptions(output), IsEmpty());
  EXPECT_EQ(metadata.GetUniqueIdentifier("a"), "c|");
  EXPECT_THROW(metadata.GetUniqueIdentifier("b"), std::exception);
  EXPECT_THROW(metadata.GetInputList("manual_init"), std::exception);
}

}  // namespace
}  // namespace zell
