#include "tracking/model/Model.h"

#include <gmock/gmock.h>

#include "tracking/model/ModelInfo.h"

namespace zell {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(Model, TakesItsIdFromTheArchiveName) {
  const std::pair<const char*, int32_t> cases[] = {
      {"hands-1234.zdat", 1234}, {"hands.zdat", -1}, {"a-b.zdat", -1},  {"x.y-7.zdat", 7},          {"a-7", -1},
      {"a-12x.zdat", 12},        {"a--7.zdat", -7},  {"a- +7.zdat", 7}, {"a-99999999999.zdat", -1}, {"a-.zdat", -1},
      {"a-+.zdat", -1},          {"a-+-7.zdat", -1}, {"", -1}};
  // -1 stands for "no id". Text behind the digits is dropped, so "a-12x.zdat" gives 12, and a sign
  // behind the dash counts, so "a--7.zdat" gives -7. 99999999999 does not fit into an int32_t and
  // gives -1 as well.
  for (const auto& [name, id] : cases) EXPECT_EQ(ModelIdFromArchiveName(name), id) << name;
}

// Knows two files, one of them without a name.
struct TwoFiles : IModelFiles {
  std::vector<uint8_t> Read(const std::string& path) const override {
    if (path == "net.tflite") return {1, 2, 3};
    // Gives an empty path content of its own, so that a read with an empty path shows up in a
    // test.
    if (path.empty()) return {9};
    return {};
  }
};

TEST(Model, ReadsOnlyTheFilesThatAStageNames) {
  StageDescription description;
  description.model_path = "net.tflite";
  description.arch_name = "aarch64";
  description.os_name = "Darwin";
  const ModelStage stage(std::make_shared<TwoFiles>(), description);
  EXPECT_THAT(stage.GetModelBytes(), ElementsAre(1, 2, 3));
  EXPECT_FALSE(stage.HasMetadata());
  // `metadata_path` was never set, so nothing may be read. Reading an empty path instead would
  // return the 9.
  EXPECT_THAT(stage.GetMetadata(), IsEmpty());
  // "aarch64" is turned into "arm64", whereas the os name keeps its spelling.
  EXPECT_EQ(stage.GetArchName(), "arm64");
  EXPECT_EQ(stage.GetOsName(), "Darwin");

  // An empty path that was set is still a path and gets read, in contrast to one left unset.
  description.model_path = "";
  EXPECT_THAT(ModelStage(std::make_shared<TwoFiles>(), description).GetModelBytes(), ElementsAre(9));
}

TEST(Model, NeedsTheSignalProcessorWhenOneStageDoes) {
  Model model("hands-1.zdat", 1, "near", 2, {0, 0}, "flat", false, false, std::nullopt);
  StageDescription description;
  // "snpe" comes first, so a model that looked only at its last stage would fail.
  for (const char* engine : {"snpe", "tflite"}) {
    description.engine_name = engine;
    model.AddStage({nullptr, description});
  }
  EXPECT_TRUE(model.UsesDsp());
  EXPECT_TRUE(model.Matches({"hands-1.zdat", "near"}));
  EXPECT_FALSE(model.Matches({"hands-2.zdat", "near"}));
}

TEST(Model, IsSummedUpByItsTags) {
  Model model("hands-12.zdat", 12, "hands_v1", 2, {320, 240}, "fisheye", false, false, std::nullopt);
  model.AddFeature("ui_mode");
  const ModelInfo info = GetModelInfo(model);
  EXPECT_THAT(info.tags, ElementsAre("320x240", "camera_count:2", "cpu", "calibration:fisheye", "model_id:12",
                                     "model_name:hands_v1"));
  EXPECT_THAT(info.features, ElementsAre("ui_mode"));
  // Empty values keep their tags, such as "calibration:". The two flags add "framesub" and put
  // "dsp" in the place of "cpu".
  EXPECT_THAT(GetModelInfo({"hands.zdat", -1, "", 1, {0, 0}, "", true, true, std::nullopt}).tags,
              ElementsAre("0x0", "camera_count:1", "framesub", "dsp", "calibration:", "model_id:-1", "model_name:"));
}

}  // namespace
}  // namespace zell
