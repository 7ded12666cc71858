/*
 * Writes model archives into a temporary resource directory and checks which models the managers
 * offer from them. A test composes a JSON description, `write` packs it into an archive, and a
 * manager built afterwards finds it through the environment variables that the fixture sets.
 * Archives have to be in place before the manager is constructed. The later tests leave the search
 * aside: they open a single archive by its path, or follow two models through hint resolution to
 * an evaluator that computes a hand pose.
 */
#include "tracking/model/ModelManager.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "calibration/FlatCalibration.h"
#include "tests/CapturedLog.h"
#include "tests/ScopedEnvironment.h"
#include "tests/TemporaryDirectory.h"
#include "tests/models/ModelArchiveFile.h"
#include "tests/tracking/model/ModelDescriptions.h"
#include "tracking/evaluator/Evaluator.h"
#include "tracking/model/HintResolver.h"
#include "tracking/model/SpecificModelManager.h"

namespace zell {
namespace {

using test_models::ModelFiles;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// A resource directory and another one beside it.
class ModelManagerTest : public testing::Test {
 protected:
  // The members are complete before this body runs, so `directory_` can already be used here.
  ModelManagerTest() {
    std::filesystem::create_directory(resources());
    std::filesystem::create_directory(directory_.path() / "outside");
  }

  std::filesystem::path resources() const { return directory_.path() / "resources"; }

  // `files` is a copy, so adding the description leaves the caller's map alone. A description
  // already in it would be replaced.
  void write(const std::string& name, const std::string& description, ModelFiles files = {}) const {
    files[test_models::description_path] = test_models::bytes_of(description);
    directory_.write("resources/" + name, test_models::model_archive(files, true));
  }

  // Keeps the order in which the manager returns the models, since some tests check that order as
  // well.
  static std::vector<std::string> names(const IModelManager& manager, const ModelRequirements& requirements = {}) {
    std::vector<std::string> names;
    for (const Model& model : manager.getPlatformModels(requirements)) names.push_back(model.GetName());
    return names;
  }

  // A fixed platform makes the results independent of the machine that runs the tests. It offers
  // the extension "dot" and the engines "tflite" and "aot", so a stage for "snpe" cannot run on
  // it.
  const Platform arm_{"Linux", "2.31", "arm64", {"dot"}, {"tflite", "aot"}};
  TemporaryDirectory directory_;
  // Has to stay below `directory_`: members are initialized in order of declaration, and the paths
  // come from that one. On destruction the environment goes first, while the directory still
  // exists.
  const ScopedEnvironment environment_{{{"LIBVESK_ZDAT_DIR", resources()}, {"TMPDIR", directory_.path()}}};
};

TEST_F(ModelManagerTest, FiltersByPlatform) {
  struct {
    const char* name;
    StageText stage;
    std::string message;  // empty for models that run
  } const cases[] = {
      {"everywhere", {}, ""},
      {"arm in capitals", {"aot", "AArch64", "LINUX"}, "does not support arch arm64"},  // only "aarch64" means "arm64"
      {"arm", {"aot", "aarch64", "LINUX"}, ""},
      {"capitals", {"aot", "ARM64", "All"}, ""},
      {"intel", {"tflite", "x86_64"}, "for the following extensions: {}"},
      {"darwin", {"tflite", "all", "darwin"}, "does not support os Linux or os_api_ver 2.31"},
      {"signal processor", {"snpe"}, "Engine stage snpe in archive"}};
  for (const auto& [name, stage, message] : cases) {
    SCOPED_TRACE(name);
    // The stage under test stands behind a default one that runs anywhere, so a single unfit stage
    // is enough to rule out the whole model. Reusing the archive name replaces the model of the
    // previous case, which keeps the expected count at 0 or 1.
    write("a-1.zdat", description_text({model_text(name, {{}, stage})}));
    CapturedLog log;
    EXPECT_EQ(names(ModelManager(*GetResourceManager(), arm_)).size(), message.empty() ? 1 : 0);
    // An empty `message` is part of any text, so for models that run this asks only that something
    // was logged.
    EXPECT_THAT(log.messages(), Contains(HasSubstr(message)));
  }
}

TEST_F(ModelManagerTest, NamesTheExtensionsThatThePlatformLacks) {
  std::string description = description_text({model_text("a", {{"tflite", "arm64"}})});
  const std::string arch = R"("name": "arm64")";
  // Puts the extensions inside the arch object, right behind its name. The search text has to
  // match the spacing that `stage_text` writes.
  description.insert(description.find(arch) + arch.size(), R"(, "extensions": ["DOT", "dot", "wide"])");
  write("a.zdat", description);
  CapturedLog log;
  EXPECT_THAT(names(ModelManager(*GetResourceManager(), arm_)), IsEmpty());
  // "dot" is missing from the list because the platform has it. "DOT" is named as lacking, so
  // extensions are compared with regard to case, unlike the arch "ARM64" in the test above.
  EXPECT_THAT(log.messages(), Contains(HasSubstr(R"(extensions: {"DOT", "wide"})")));
}

TEST_F(ModelManagerTest, FiltersByDeviceAndSortsById) {
  write("a-5.zdat", description_text({model_text("near", {{}}), model_text("one", {{}}, R"(, "camera_count": 1)")}));
  write("b-12.zdat", description_text({model_text("far", {{}})}, R"("desktop")"));
  write("c-9.zdat", description_text({model_text("top", {{}})}, R"("HMD", "desktop")"));
  const ModelManager manager(*GetResourceManager(), arm_);
  // The ids come from the archive names and sort downwards: far has 12, top 9, near and one both
  // 5. Models with the same id keep the order of their description.
  EXPECT_THAT(names(manager), ElementsAre("far", "top", "near", "one"));
  // far drops out because its archive lists just "desktop", and one because it has a single
  // camera. top stays, so the mode "HMD" matches in capitals too.
  EXPECT_THAT(names(manager, {"ea", TrackingMode::Hmd, "flat", 2, false}), ElementsAre("top", "near"));
  // Differs from the request before only in the last flag. With it set, top is gone and near
  // remains, whose name contains "ea".
  EXPECT_THAT(names(manager, {"ea", TrackingMode::Hmd, "flat", 2, true}), ElementsAre("near"));
  // The models built by `model_text` have the calibration format "flat", so asking for another one
  // leaves none.
  EXPECT_THAT(names(manager, {"", {}, "fisheye", {}, false}), IsEmpty());
  // The mode alone keeps out three models, or a single one.
  EXPECT_THAT(names(manager, {"", TrackingMode::Screentop, {}, 2, false}), IsEmpty());
  EXPECT_THAT(names(manager, {"", TrackingMode::Screentop, {}, 1, false}), ElementsAre("one"));
}

TEST_F(ModelManagerTest, FindsEveryOtherModelBesideDamagedArchives) {
  write("good-1.zdat", description_text({model_text("good", {{}})}));
  const std::string good = directory_.read("resources/good-1.zdat");
  directory_.write("resources/half.zdat", good.substr(0, 40));
  directory_.write("resources/empty.zdat", "");
  // An intact copy under a suffix in capitals. Were it read, "good" would turn up twice in the
  // names below.
  directory_.write("resources/other.ZDAT", good);
  std::filesystem::create_directory(resources() / "directory.zdat");
  // An array where a number belongs: the archive itself can be opened, but its description cannot
  // be used.
  write("wrong.zdat", description_text({model_text("wrong", {{}}, R"(, "camera_count": [])")}));
  write("later-2.zdat", description_text({model_text("later", {{}})}));

  CapturedLog log;
  const ModelManager manager(*GetResourceManager(), arm_);
  // The messages are collected before `names` asks for models, so the warnings have to come from
  // the constructor.
  std::vector<std::string> warnings;
  for (const std::string& message : log.messages())
    if (message.find("ZDAT") == std::string::npos) warnings.push_back(message);  // no progress report
  // Four entries ending in ".zdat" are unusable: half, empty, directory and wrong.
  EXPECT_EQ(warnings.size(), 4) << testing::PrintToString(warnings);
  EXPECT_THAT(names(manager), ElementsAre("later", "good"));
}

TEST_F(ModelManagerTest, OffersAllModelsOfOneArchive) {
  write("a.zdat", description_text({model_text("first", {{"snpe"}}), model_text("second", {{}})}));
  // The requirements ask for "fisheye" while both models are "flat", and the first needs "snpe".
  // Both are offered nonetheless, in the order of the description, so this manager does not
  // filter.
  EXPECT_THAT(names(SpecificModelManager("a.zdat", *GetResourceManager()), {"", {}, "fisheye", {}, false}),
              ElementsAre("first", "second"));
}

TEST_F(ModelManagerTest, OpensNothingOutsideTheResourceDirectory) {
  // An archive without models is enough here, because it opens without an exception, as the link
  // at the end shows. The exceptions in the loop are therefore due to the paths.
  write("good.zdat", description_text({}));
  const std::string good = directory_.read("resources/good.zdat");
  const std::string outside = directory_.write("outside/a.zdat", good);
  const std::string in_working_directory = std::filesystem::path(outside).filename();
  const auto working_directory = std::filesystem::current_path();
  // Makes the bare file name point to an existing archive, so a lookup relative to the working
  // directory would succeed and be noticed.
  std::filesystem::current_path(directory_.path() / "outside");
  for (const std::string& path : {outside, std::string("../outside/a.zdat"), std::string("x/../../outside/a.zdat"),
                                  in_working_directory, std::string(".."), std::string()}) {
    SCOPED_TRACE(path);
    EXPECT_THROW(SpecificModelManager(path, *GetResourceManager()), std::runtime_error);
  }
  // The working directory belongs to the whole process, so it is put back before other tests run.
  // EXPECT_THROW does not leave the function when it fails, so this line is still reached.
  std::filesystem::current_path(working_directory);
  // A link that lies in the resource directory may lead out of it; what counts is the path that
  // was asked for.
  std::filesystem::create_symlink(outside, resources() / "link.zdat");
  EXPECT_NO_THROW(SpecificModelManager("link.zdat", *GetResourceManager()));
}

// A generated network and a compiled library, each from an archive to its hands.
TEST_F(ModelManagerTest, AnEvaluatorRunsTheChosenModel) {
  // Each model gets a folder of its own, so that files of the same name do not replace each other
  // in the shared archive. The paths in the stages below have to use the same folders.
  const auto add = [](ModelFiles& archive, const std::string& folder, const ModelFiles& files) {
    for (const auto& [name, bytes] : files) archive[folder + "/" + name] = bytes;
  };
  test_models::HandModel network, library;
  library.aot_generation = 2;
  ModelFiles files;
  add(files, "network", network.files());
  add(files, "library", library.files());
  const std::string size = R"(, "image_resolution": [64, 64])";
  const StageText network_stage{"tflite", "all", "all",
                                R"(, "model_path": "network/stage0.tflite", "metadata_path": "network/stage0.json")"};
  const StageText library_stage{"aot", "all", "all", R"(, "model_path": "library/stage0.so")"};
  write("hands-3.zdat",
        description_text({model_text("network", {network_stage}, size), model_text("library", {library_stage}, size)}),
        files);

  const auto models = ModelManager(*GetResourceManager()).getPlatformModels({});
  std::vector<ModelInfo> candidates;
  // The resolver works on summaries rather than on models, so its choice has to be traced back to
  // a `Model` further down.
  for (const Model& model : models) candidates.push_back(GetModelInfo(model));
  for (const std::string wanted : {"network", "library"}) {
    SCOPED_TRACE(wanted);
    std::vector<std::string> hints = {"model_tag:model_name:" + wanted};
    SelectionAttributes attributes;
    const auto chosen = HintResolver::resolveHints(candidates, hints, attributes);
    ASSERT_TRUE(chosen);
    const auto model = std::find_if(models.begin(), models.end(), [&chosen](const Model& model) {
      // Both models come from hands-3.zdat, so the archive name alone would not tell them apart.
      return model.Matches({chosen->archive_name, chosen->model_name});
    });
    ASSERT_NE(model, models.end());
    EXPECT_EQ(model->GetName(), wanted);
    const auto evaluator =
        Evaluator::create(std::make_shared<FlatCalibration>(std::vector<float>{7}, "flat"), *model, {}, false);
    ASSERT_TRUE(evaluator);
    // 128 rows by 64 columns have room for two images of 64x64, one above the other. All pixels
    // are 204, and 204 / 255 = 0.8 is the brightness that the expected value starts from.
    const auto frame = std::make_shared<ImageFrame>(cv::Mat(128, 64, CV_8UC1, cv::Scalar(204)));
    EXPECT_NEAR(evaluator->getOutput({frame}, nullptr).pose->left_present()[0],
                0.8 - test_models::default_init_threshold, 1e-5);
  }
}

}  // namespace
}  // namespace zell
