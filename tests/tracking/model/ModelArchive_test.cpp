/*
 * Writes small model archives into a temporary directory, opens them with ModelArchive and checks
 * what comes out. Most tests need only a description and use open(), while those that touch the
 * file itself keep an ArchiveFile. A good description is turned into models with stages; one that
 * can't be used gives a single warning and an archive that isn't loaded and answers with defaults.
 * Network files are read later, when a stage is asked for its bytes, so the file must still be
 * whole at that time.
 */
#include "tracking/model/ModelArchive.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <stdexcept>

#include "tests/CapturedLog.h"
#include "tests/TemporaryDirectory.h"
#include "tests/models/ModelArchiveFile.h"
#include "tests/tracking/model/ModelDescriptions.h"
#include "tracking/model/ArchiveEntry.h"

namespace zell {
namespace {

using test_models::bytes_of;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::StartsWith;

class ArchiveFile {
 public:
  ArchiveFile(const test_models::ModelFiles& files, bool encrypted = true)
      : path_(directory_.write("hands-12.zdat", test_models::model_archive(files, encrypted))) {}

  const std::filesystem::path& path() const { return path_; }
  std::shared_ptr<const IZellResourceLoader> loader() const {
    auto loader = std::make_shared<ZellResourceLoader>(std::make_shared<std::vector<std::string>>());
    loader->LoadFile(path_);
    return loader;
  }
  // The name matters: the 12 in it comes back as the model id.
  ModelArchive open(bool all_modes = false) const { return ModelArchive::create(loader(), "hands-12.zdat", all_modes); }

 private:
  // Declared before path_, which is set by writing into this directory.
  TemporaryDirectory directory_;
  std::filesystem::path path_;
};

ModelArchive open(const std::string& description, bool all_modes = false) {
  // The ArchiveFile and its directory end with this statement, so everything asked of the result
  // must have been read by create().
  return ArchiveFile({{test_models::description_path, bytes_of(description)}}).open(all_modes);
}

TEST(ModelArchive, TellsWhatTheDescriptionSays) {
  const std::string second =
      model_text("far", {{"snpe"}, {"tflite", "aarch64", "darwin", R"(, "model_path": "")"}}, R"(,
      "image_resolution": [640, 480, 3], "camera_count": 1, "frame_subtraction": true, "thread_count": 4,
      "features": ["ui_mode", "featured"])");
  // Blanks before the description and text after its closing brace do no harm. The mode is
  // accepted in capitals.
  const ModelArchive archive = open(
      "  " + description_text({model_text("near", {}, R"(, "frame_subtraction": 1)"), second}, R"("HMD", "Desktop")") +
      "ignored");
  ASSERT_TRUE(archive.IsLoaded());
  EXPECT_EQ(archive.GetVersion(), 2);
  EXPECT_THAT(to_strings(archive.GetTrackingModes()), ElementsAre("Hmd", "Desktop"));
  EXPECT_THAT(archive.GetDescriptionText(), StartsWith("{\n    \"version\": 2,\n    \"hardware\": ["));

  ASSERT_EQ(archive.GetModels().size(), 2);
  const Model& near = archive.GetModel("near");
  EXPECT_EQ(near.GetModelId(), 12);
  // What a description leaves out has defaults: two cameras, a resolution of 0 by 0 and no thread
  // count.
  EXPECT_EQ(near.GetCameraCount(), 2);
  EXPECT_EQ(near.GetImageResolution(), Model::Resolution(0, 0));
  // The text says 1 here, and only a real true counts.
  EXPECT_FALSE(near.UsesFrameSubtraction());
  EXPECT_FALSE(near.GetThreadCount());

  const Model& far = archive.GetModel("far");
  EXPECT_EQ(far.GetCameraCount(), 1);
  // Only the first two of the three numbers are kept.
  EXPECT_EQ(far.GetImageResolution(), Model::Resolution(640, 480));
  EXPECT_TRUE(far.UsesFrameSubtraction());
  EXPECT_TRUE(far.UsesDsp());
  EXPECT_EQ(far.GetThreadCount(), 4);
  EXPECT_THAT(far.GetFeatures(), ElementsAre("ui_mode", "featured"));
  // Names are brought to one spelling: aarch64 becomes arm64, and darwin becomes macos.
  EXPECT_EQ(far.GetStage(1).GetArchName(), "arm64");
  EXPECT_EQ(far.GetStage(1).GetOsName(), "macos");
  EXPECT_TRUE(far.GetStage(1).HasModel());
  // Unknown names give an empty stage or model and not an exception.
  EXPECT_FALSE(far.GetStage("other").HasModel());
  EXPECT_THAT(archive.GetModel("other").GetStages(), IsEmpty());
}

TEST(ModelArchive, WarnsOnceOfADescriptionThatCannotBeUsed) {
  const std::string invalid = "model archive's model_info.json was present but invalid JSON";
  const std::string good = description_text({model_text("a", {{}})});
  const auto with = [](const std::string& member) { return description_text({model_text("a", {{}}, member)}); };
  const auto replaced = [&good](const std::string& text, const std::string& by) {
    // Replaces the first match only, so "2" hits the version because nothing before it contains a
    // 2. If the text isn't found, replace() throws and the test fails at once.
    return std::string(good).replace(good.find(text), text.size(), by);
  };
  const auto schema = [](const std::string& place) {
    return "model_info validation error: failed schema validation (" + place + ")";
  };
  // Deep nesting must end in a warning and not exhaust the stack, both when the brackets stay open
  // and when they are closed.
  const std::string deep(100'000, '[');
  // The checks have an order, and the first that fails gives the only warning: valid JSON, then a
  // numeric version, then its value, then the schema, then the single members. A bare version 2
  // therefore gets as far as the schema.
  const std::pair<std::string, std::string> cases[] = {
      {"", "Empty model info json was found in this model."},
      {"   ", invalid},
      {good.substr(0, good.size() - 1), invalid},
      {"\xEF\xBB\xBF" + good, invalid},
      {deep, invalid},
      {R"({"version": 2, "deep": )" + deep + std::string(deep.size(), ']') + "}", invalid},
      {"[]", "missing or invalid model_info JSON"},
      {"{}", "missing or invalid model_info JSON"},
      {replaced("2", "\"2\""), "missing or invalid model_info JSON"},
      {replaced("2", "1"), "Rejecting unsupported V1 models"},
      {replaced("2", "-1"), "unknown model_info version -1"},
      {replaced("2", "2.5"), "unknown model_info version 2.5"},
      {replaced("2", "99999999999"), "unknown model_info version 99999999999"},
      {R"({"version": 2})", schema("#")},
      {replaced(R"("id": "a")", R"("name": "a")"), schema("#/models/0")},
      {replaced(R"({"name": "tflite"})", R"("tflite")"), schema("#/models/0/stages/0/engine")},
      {replaced("hmd", "palm"), "Could not create a tracking mode set from mode: palm"},
      {with(R"(, "camera_count": "2")"), "model_info has an invalid camera_count"},
      {with(R"(, "thread_count": 1.5)"), "model_info has an invalid thread_count"},
      {with(R"(, "features": "ui_mode")"), "model_info has an invalid features"},
      {with(R"(, "features": [1])"), "model_info has an invalid features"},
      {with(R"(, "image_resolution": [640])"), "model_info has an invalid image_resolution"},
      {with(R"(, "image_resolution": [640, -1])"), "model_info has an invalid image_resolution"}};
  for (const auto& [text, warning] : cases) {
    SCOPED_TRACE(text.substr(0, 300));
    CapturedLog log;
    const ModelArchive archive = open(text);
    // Exactly one message; a second warning about the same text would fail this as well.
    EXPECT_THAT(log.messages(), ElementsAre(warning));
    EXPECT_FALSE(archive.IsLoaded());
    EXPECT_EQ(archive.GetName(), "");
    EXPECT_EQ(archive.GetVersion(), -1);
    EXPECT_THAT(to_strings(archive.GetTrackingModes()), ElementsAre("Hmd"));
    EXPECT_FALSE(archive.SupportsHardware("any"));
  }
}

TEST(ModelArchive, ServesEveryModeWhenAskedTo) {
  // The description's own modes aren't looked at then: palm, which makes an archive unusable in
  // the test above, does no harm.
  EXPECT_THAT(to_strings(open(description_text({}, R"("palm")"), true).GetTrackingModes()),
              ElementsAre("Hmd", "Desktop", "Screentop"));
}

TEST(ModelArchive, SupportsHardwareWhoseNameAnEntryContains) {
  const auto archive_for = [](const std::string& hardware) {
    return open(R"({"version": 2, "hardware": [)" + hardware + R"(], "tracking_modes": [], "models": []})");
  };
  // The entry has to contain the name asked for, whatever the case: Board2 contains BOARD, but
  // board2 doesn't contain board3.
  EXPECT_TRUE(archive_for(R"("other", "Board2")").SupportsHardware("BOARD"));
  EXPECT_FALSE(archive_for(R"("other", "board2")").SupportsHardware("board3"));
  // Every text contains the empty one, but without entries there is nothing to contain it.
  EXPECT_FALSE(archive_for("").SupportsHardware(""));
  // This entry, like unknown below, stands for any hardware, since neither contains the name.
  EXPECT_TRUE(archive_for(R"("All-cameras")").SupportsHardware("board"));
  EXPECT_TRUE(archive_for(R"("unknown")").SupportsHardware("board"));
}

TEST(ModelArchive, ReadsItsFilesWholeOrNotAtAll) {
  const std::string description = description_text(
      {model_text("a", {{"tflite", "all", "all", R"(, "model_path": "net/a", "metadata_path": "net/none")"}})});
  const std::vector<uint8_t> network(40'000, 7);
  for (const bool encrypted : {true, false}) {
    const ArchiveFile file({{test_models::description_path, bytes_of(description)}, {"net/a", network}}, encrypted);
    const Model model = file.open().GetModel("a");  // outlives its archive
    EXPECT_EQ(model.GetStage(0).GetModelBytes(), network);
    // The file named for the metadata isn't in the archive. That gives empty metadata and no
    // exception.
    EXPECT_THAT(model.GetStage(0).GetMetadata(), IsEmpty());

    // One byte less is enough. The same call has just succeeded, so this also shows that the bytes
    // are read anew each time and that a short file throws instead of giving a shortened network.
    std::filesystem::resize_file(file.path(), std::filesystem::file_size(file.path()) - 1);
    EXPECT_THROW(model.GetStage(0).GetModelBytes(), std::runtime_error);
  }
}

}  // namespace
}  // namespace zell
