/*
 * Checks how ClientConfig reads, completes and saves its settings file. A test writes a JSON text
 * or leaves the file out, builds a config on it, and then looks at the getters, at the file
 * itself, or at a second config that reads the file again. Changes take effect in memory at once
 * and are saved separately, so the file is read only after wait_until_saved or once the config is
 * destroyed.
 */
#include "server/client_layer/ClientConfig.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "foundation/config/Config.h"
#include "tests/CapturedLog.h"
#include "tests/TemporaryDirectory.h"

using namespace zell;

namespace {

class ClientConfigTest : public testing::Test {
 protected:
  // Parses the file anew on each call, so it shows what is on disk and not what a config holds in
  // memory.
  JsonValue stored() const {
    JsonValue document;
    EXPECT_TRUE(JsonValue::Parse(directory_.read("settings.json"), document));
    return document;
  }
  // Returns the path, so that a text can be written and opened in one expression.
  std::filesystem::path write(const std::string& json) const { return directory_.write("settings.json", json); }

  TemporaryDirectory directory_;
  // Declared after directory_, from which it is initialised.
  const std::filesystem::path path_ = directory_.path() / "settings.json";
};

TEST_F(ClientConfigTest, ANewFileGetsTheDefaults) {
  ClientConfig config(path_);
  const JsonValue expected = JsonValue::Hash{{"allow_pause_resume", true},
                                             {"allow_images", true},
                                             {"paused", false},
                                             {"auto_exposure_hmd_enabled", false},
                                             {"auto_exposure_desktop_enabled", true},
                                             {"auto_exposure_screentop_enabled", false},
                                             {"isp_enabled", true},
                                             {"cameras", JsonValue::Hash()},
                                             {"scale_factor", 1.0}};
  // Read without waiting, so the defaults must be in the file by the time the constructor returns.
  EXPECT_EQ(stored().ToString(), expected.ToString());
  // This setting has no default: it is missing from the file above and stays empty.
  EXPECT_EQ(config.frame_subtraction(), std::nullopt);
}

// Values of another type are converted where they can be: the text "false" to a bool, "1.5" to a
// number, 0 to false and the hint 3 to "3". A null for paused reads as false.
TEST_F(ClientConfigTest, ReadsLooselyAndLeavesAGoodFileAlone) {
  const std::string text = R"({"allow_images":"false","paused":null,"scale_factor":"1.5","frame_subtraction":0,
      "default_camera_orientation":"inverted","default_tracking_mode":"SCREENTOP",
      "default_lower_mask_fraction":1.5,"default_upper_mask_fraction":-0.2,"default_left_mask_fraction":"0.25",
      "default_hints":["a",3],
      "cameras":{"A":{},"B":{"camera_orientation":"Fixed-Normal","tracking_mode":"HMD","fps":90},"C":7}})";
  write(text);
  const ClientConfig config(path_);
  EXPECT_FALSE(config.allow_images());
  EXPECT_FALSE(config.paused());
  EXPECT_EQ(config.hand_scale_factor(), 1.5f);
  EXPECT_EQ(config.frame_subtraction(), false);
  EXPECT_THAT(config.default_hints(), testing::ElementsAre("a", "3"));

  // Fractions are held between 0 and 1: 1.5 becomes 1 and -0.2 becomes 0, while the text "0.25" is
  // read as a number.
  const MaskConfig default_mask{.lower = 1, .upper = 0, .left = 0.25f};
  EXPECT_EQ(config.image_mask("unknown"), default_mask);
  EXPECT_EQ(config.tracking_mode("unknown"), TrackingMode::Screentop);
  EXPECT_EQ(config.camera_orientation("unknown"), CameraOrientation::FixedInverted);
  // "A" has a record, though an empty one, so it gets the built-in orientation and not the file's
  // default. Only cameras without a record, or with a text that can't be read, take the default.
  EXPECT_EQ(config.camera_orientation("A"), CameraOrientation::FixedNormal);
  EXPECT_EQ(config.camera_orientation("B"), CameraOrientation::FixedInverted);  // the text is none, so the default
  EXPECT_EQ(config.tracking_mode("B"), TrackingMode::Hmd);
  EXPECT_EQ(config.fps("B"), 90.0);
  // A record that is no object counts as an empty one, so the default mask doesn't apply here
  // either.
  EXPECT_EQ(config.image_mask("C"), MaskConfig());
  // Compared character by character: reading must not rewrite or tidy the file.
  EXPECT_EQ(directory_.read("settings.json"), text);
}

// Single values are read loosely, but a container of the wrong kind makes the constructor throw.
TEST_F(ClientConfigTest, RefusesListsAndCamerasOfAnotherKind) {
  for (const char* text : {R"({"cameras":[]})", R"({"default_hints":"a"})", R"({"mandatory_hints":{}})"})
    EXPECT_THROW(ClientConfig config(write(text)), std::exception) << text;
}

TEST_F(ClientConfigTest, ACameraGetsItsOwnRecordWithTheFirstChange) {
  write(R"({"default_tracking_mode":"hmd","default_mask_grey_level":7})");
  {
    ClientConfig config(path_);
    // Equal to the default mask, so nothing changes and no record is made. That is why only two
    // cameras are counted below.
    config.set_image_mask("same", {.grey_level = 7});
    // The first real change creates the record and copies the defaults into it, so "A" also gets
    // the mode Hmd and grey level 7.
    config.set_fps("A", 60);
    config.set_tracking_mode("B", TrackingMode::Desktop);
    config.set_tracking_mode("B", TrackingMode::Screentop);
    config.set_camera_orientation("B", CameraOrientation::FixedInverted);
  }
  // The config has been destroyed at the end of the block above, and its changes must be in the
  // file by now.
  const JsonValue cameras = stored().Get("cameras");
  EXPECT_EQ(cameras.GetHash().size(), 2u);
  // A second config shows that the values survive a round through the file; the last one set for
  // "B" wins.
  const ClientConfig config(path_);
  EXPECT_EQ(cameras.Get("A").Get("tracking_mode").AsString(), "Hmd");
  EXPECT_EQ(config.image_mask("A").grey_level, 7);
  EXPECT_EQ(config.fps("A"), 60.0);
  EXPECT_EQ(config.tracking_mode("B"), TrackingMode::Screentop);
  EXPECT_EQ(config.camera_orientation("B"), CameraOrientation::FixedInverted);
  EXPECT_EQ(config.fps("B"), std::nullopt);
}

// Two writers share one file, so each save must merge its own changes into what the file holds
// now. Writing back the document read at the start would lose the other writer's keys.
TEST_F(ClientConfigTest, KeepsWhatOthersChangeInTheFileMeanwhile) {
  write(R"({"auto_exposure_enabled":true,"unknown":{"a":1},"cameras":{"A":{"note":"left"}}})");
  ClientConfig config(path_);
  {
    // The jthread joins at the end of this block, so all 50 of its keys are written before the
    // final checks.
    const std::jthread other([this] {
      Config store(path_);
      for (int i = 0; i < 50; ++i) store.Set("other" + std::to_string(i), i);
    });
    for (int i = 0; i < 50; ++i) {
      config.set_fps("A", i);
      config.set_paused(i % 2 == 0);
      // Without the wait, the file could still hold the value of an earlier round.
      config.wait_until_saved();
      EXPECT_EQ(stored().Get("cameras").Get("A").Get("fps").AsInt32(), i);
    }
  }
  const JsonValue document = stored();
  for (int i = 0; i < 50; ++i) EXPECT_EQ(document.Get("other" + std::to_string(i)).AsInt32(), i);
  // Keys that the config doesn't know survive its saves, both at the top and inside a camera's
  // record.
  EXPECT_EQ(document.Get("unknown").ToString(), R"({"a":1})");
  EXPECT_EQ(document.Get("cameras").Get("A").Get("note").AsString(), "left");
  // The old key is the exception: it is gone from the file after the saves.
  EXPECT_EQ(document.Find("auto_exposure_enabled"), nullptr);
}

TEST_F(ClientConfigTest, HandsNeverVanishUnderTheScaleFactor) {
  ClientConfig config(path_);
  // NaN compares false with everything, so a plain range check can let it through. The factor must
  // still read 1.
  config.set_hand_scale_factor(std::numeric_limits<float>::quiet_NaN());
  EXPECT_EQ(config.hand_scale_factor(), 1);
}

TEST_F(ClientConfigTest, AFailedSaveIsLoggedAndTheValueHolds) {
  // The directory "missing" is never created, so the file can't be opened for saving, yet the
  // constructor must not throw.
  ClientConfig config(directory_.path() / "missing" / "settings.json");
  // Starts after the constructor, so the message found below comes from a save made later.
  CapturedLog log;
  config.set_paused(true);
  // Must return after a failed save too, or the test would hang here.
  config.wait_until_saved();
  EXPECT_TRUE(config.paused());
  EXPECT_THAT(log.messages(),
              testing::Contains(testing::HasSubstr("Failed to save configuration, error: failed to open: ")));
}

}  // namespace
