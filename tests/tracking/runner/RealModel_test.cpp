// A recording plays as a camera, and real models find hands in it.
#include "RunnerFixture.h"
#include "cameras/capture/fake/CaptureDevice.h"
#include "tests/ScopedEnvironment.h"
#include "tests/models/ModelArchiveFile.h"
#include "tests/tracking/model/ModelDescriptions.h"
#include "tracking/runner/Recorder.h"

using namespace zell::tracking_runner;

namespace {

// A model that sees hands in bright images.
std::string hand_archive(const std::string& name, const zell::Calibration& calibration) {
  test_models::ModelFiles files;
  // The generated network is told how many calibration values to expect, so the count is taken
  // from the very calibration that the camera will deliver.
  const test_models::HandModel model{.calibration_values = static_cast<int32_t>(calibration.as_vector().size())};
  // The folder has to match the paths named in the stage below.
  for (const auto& [path, bytes] : model.files()) files["hands/" + path] = bytes;
  const StageText stage{.more = R"(, "model_path": "hands/stage0.tflite", "metadata_path": "hands/stage0.json")"};
  std::string description =
      description_text({model_text(name, {stage}, R"(, "image_resolution": [64, 64, 1])")}, R"("hmd", "desktop")");
  // Replaces the first "flat" in the text, which is the calibration format as long as the model's
  // name does not contain that word.
  description.replace(description.find("flat"), 4, "kbrad4");
  files[test_models::description_path] = test_models::bytes_of(description);
  return test_models::model_archive(files, true);
}

}  // namespace

class RealModel : public RunnerTest {
 protected:
  RealModel() {
    // The two archives differ in id and model name, so a test can tell by the archive which one is
    // running.
    write("hands-10.zdat", hand_archive("first", *device_->get_calibration()));
    write("hands-20.zdat", hand_archive("second", *device_->get_calibration()));
    zell::Recorder recorder(device_, {.format = "bin2", .recording_filename = "hands.bin2"});
    // Two images of 64x64 per frame, the resolution that the archives ask for.
    for (int i = 0; i < 30; ++i) recorder.record_frame(*ScriptedDevice::MakeFrame(false, 2, 64, 64, 200));
    // Finishes the file before the camera below opens it.
    recorder.stop();

    zell::FakeDeviceDescription description;
    description.video = "hands.bin2";
    description.characteristics.imageCount = 2;
    // The 1 is the device id that the frames and the status message carry at the end of the test.
    camera_ = std::make_shared<zell::fake::CaptureDevice>(1, description);
    camera_->open();
  }

  // Set up before the constructor's body runs. It leads the real resource creator to the archives
  // written there.
  const ScopedEnvironment environment_{{{"LIBVESK_ZDAT_DIR", directory()}, {"TMPDIR", directory()}}};
  std::shared_ptr<zell::fake::CaptureDevice> camera_;
};

TEST_F(RealModel, FindsHandsWhileEverythingChanges) {
  // Takes the place of the fixture's scripted device and stub creator, so that archives are really
  // searched and evaluated.
  use(camera_, std::make_shared<zell::TrackingRunner::ResourceCreator>());
  start_tracking();
  ASSERT_TRUE(reports_.wait_for_frames(5));
  // Nothing has asked for a model yet, so the higher id wins: 20 before 10.
  EXPECT_EQ(running_archive(), "hands-20.zdat");
  EXPECT_EQ(reports_.frames().back().hand_count, 2);

  const std::pair<const char*, std::function<void()>> changes[] = {
      {"model", [&] { runner_->setModel("hands-10.zdat"); }},
      {"gain", [&] { runner_->setGain(3); }},
      {"mask", [&] { post<ImageMaskMessage>(zell::MaskConfig{.lower = 0.1f, .left = 0.1f}); }},
      {"orientation", [&] { post<CameraOrientationMessage>(zell::CameraOrientation::FixedInverted); }},
      {"frame rate", [&] { runner_->setFPS(45); }},
      {"a model that isn't there", [&] { runner_->setModel("hands-30.zdat"); }},
      {"mode", [&] {
         // Goes back from hands-10 to hands-20 and changes the mode right behind it, so two
         // reloads follow each other closely. The archives list both modes, and hands-20 therefore
         // still fits afterwards.
         runner_->setModel("hands-20.zdat");
         auto message = std::make_shared<ReloadMessage>();
         message->tracking_mode = zell::TrackingMode::Hmd;
         runner_->postMessage(message);
       }}};
  for (const auto& [name, change] : changes) {
    SCOPED_TRACE(name);
    // The changes build on each other: the settings stay in force for the later steps. Asking for
    // a missing archive must not stop the model that is running.
    change();
    ASSERT_TRUE(settle());
    ASSERT_TRUE(reports_.wait_for_frames(20));
    EXPECT_EQ(reports_.frames().back().hand_count, 2);
  }
  EXPECT_EQ(running_archive(), "hands-20.zdat");
  EXPECT_EQ(runner_->tracking_mode(), zell::TrackingMode::Hmd);

  runner_->enableMultiModelMode({{7, 1, "hands-10.zdat", {}}, {8, 1, "hands-20.zdat", true}});
  ASSERT_TRUE(reports_.wait_for("info changed"));
  ASSERT_TRUE(reports_.wait_for_frames(3));
  // Frames now carry the ids given to the two models, 7 or 8, instead of the camera's 1.
  EXPECT_GE(reports_.frames().back().device_id, 7);
  runner_->disableMultiModelMode();
  // Waits for the second report, since the first one came from switching the mode on.
  ASSERT_TRUE(reports_.wait_for("info changed", 2));
  ASSERT_TRUE(reports_.wait_for_frames(3));
  EXPECT_EQ(reports_.frames().back().device_id, 1);

  camera_->close();
  EXPECT_TRUE(reports_.wait_for("status 1 0"));
}
