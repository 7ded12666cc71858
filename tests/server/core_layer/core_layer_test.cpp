/*
 * Drives a real core layer with real tracking runners over scripted devices and stub models. A
 * test plugs devices in, starts the layer, pushes commands or calls it directly, and then reads
 * the event queue until the expected event turns up. Reading consumes events, so the order of the
 * waits matters: what one wait has skipped, a later one cannot find. The tests at the end look at
 * the mount correction setting, partly without a layer, and at what of it reaches the settings
 * file.
 */
#include "server/core_layer/CoreLayer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <future>
#include <latch>

#include "tests/TemporaryDirectory.h"
#include "tests/calibration/Examples.h"
#include "tests/server/core_layer/StubDevices.h"

using namespace zell;
using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

class CoreLayerTest : public testing::Test {
 protected:
  // Runs before the members are destroyed, while the things the layer's threads use still exist.
  // Some tests never start the layer or have stopped it before, so stopping must also work then.
  ~CoreLayerTest() override { layer_.stop(); }

  // The next event of this class that the condition holds for; the ones before it are dropped.
  template <typename Event, typename Condition>
  std::shared_ptr<const Event> wait_for(Condition condition) {
    // The 10 seconds start anew with each event. A queue that stays silent so long ends the loop,
    // and the exception then fails the test from any depth of helpers.
    while (const auto event = layer_.get_next_event(10s))
      if (auto wanted = std::dynamic_pointer_cast<const Event>(event); wanted && condition(*wanted)) return wanted;
    throw std::runtime_error("no such event came");
  }
  // The ids in the next list that has so many devices.
  std::vector<uint32_t> wait_for_list(size_t size) {
    // Lists of another size are skipped, since devices plugged in shortly after each other may be
    // listed in one step or in several.
    const auto list = wait_for<CoreDeviceList>([size](const auto& event) { return event.devices.size() == size; });
    std::vector<uint32_t> ids;
    for (const DeviceInfo& device : list->devices) ids.push_back(device.device_id);
    return ids;
  }
  void wait_for_frame(uint32_t id) {
    wait_for<CoreTrackingEvent>([id](const auto& frame) { return frame.event.device_id == id; });
  }
  template <typename Event, typename... Values>
  void push(Values&&... values) {
    layer_.push_event(std::make_shared<Event>(std::forward<Values>(values)...));
  }

  const std::shared_ptr<StubCreator> creator_ = std::make_shared<StubCreator>();
  // The id whose runner cannot be built. Tests plug in ids from 1 on, so 0 breaks none. The
  // factory reads it when a runner is made, so it has to be set before the device is seen.
  uint32_t broken_ = 0;
  TemporaryDirectory directory_;
  Config config_{directory_.path() / "settings.json"};
  StubDevices devices_;
  StubRegistry registry_;
  CoreLayer layer_{config_, devices_, registry_,
                   [this, make = RunnersWith(creator_)](Config& config, TrackingRunner::Listener& listener, uint32_t id,
                                                        auto&&... rest) {
                     if (id == broken_) throw std::runtime_error("broken");
                     return make(config, listener, id, std::forward<decltype(rest)>(rest)...);
                   }};
};

TEST_F(CoreLayerTest, ListsEveryDeviceBeforeItReports) {
  devices_.plug(3);
  layer_.start();
  // Taken straight from the queue and not with wait_for, which would hide an event that came
  // before the list.
  const auto list = std::dynamic_pointer_cast<const CoreDeviceList>(layer_.get_next_event(10s));
  ASSERT_TRUE(list && list->devices.size() == 1);
  const DeviceInfo& info = list->devices[0];
  EXPECT_EQ(info.device_id, 3u);
  EXPECT_EQ(info.serial_number, "S1");
  EXPECT_FALSE(info.tracking);
  EXPECT_EQ(info.baseline_um, 64000);
  EXPECT_EQ(info.camera_count, 2);
  EXPECT_EQ(info.image_height, ScriptedDevice::kHeight);
  EXPECT_NE(info.transforms.to_origin[OriginZellLegacy], Matrix4f::Identity());
  EXPECT_EQ(info.transforms.to_origin[OriginCamZero], Matrix4f::Identity());
  // The condition accepts any status, so this is the first one after the list.
  EXPECT_FALSE(wait_for<TrackingStatus>([](const auto&) { return true; })->tracking);

  devices_.plug(5);
  EXPECT_THAT(wait_for_list(2), ElementsAre(3, 5));
  devices_.unplug(3);
  EXPECT_THAT(wait_for_list(1), ElementsAre(5));
}

TEST_F(CoreLayerTest, ADeviceThatCameBackIsListedAnew) {
  devices_.plug(3);
  layer_.start();
  wait_for_list(1);
  devices_.plug(3);  // another one under the same id, which nobody has configured or started yet
  // The empty list in between is the point: two equal lists in a row would not tell a client that
  // its device is a new one and has to be set up again.
  wait_for_list(0);
  wait_for_list(1);
}

TEST_F(CoreLayerTest, OneDeviceThatFailsDoesNotKeepTheOthersFromWorking) {
  broken_ = 4;
  for (const uint32_t id : {3, 4, 5}) devices_.plug(id);
  layer_.start();
  EXPECT_THAT(wait_for_list(2), ElementsAre(3, 5));
  // Device 5 comes after the broken one, so it works only if the failure did not end the loop over
  // the devices.
  push<StartTracking>(5);
  wait_for_frame(5);
}

TEST_F(CoreLayerTest, TracksAndConfiguresOnCommand) {
  devices_.plug(3);
  layer_.start();
  wait_for_list(1);
  // There is no device 9. The command must be passed over without keeping the next one from being
  // handled.
  push<StopTracking>(9);
  push<StartTracking>(3);
  wait_for_frame(3);
  auto settings = std::make_shared<ConfigureTracking>(3);
  settings->tracking_mode = TrackingMode::Hmd;
  settings->camera_orientation = CameraOrientation::FixedInverted;
  settings->image_mask = MaskConfig{.lower = 0.5f};
  settings->auto_exposure_enabled = true;
  settings->images_on = false;
  layer_.push_event(settings);
  // Waits for one report that shows the whole configuration; reports from before it took effect
  // are dropped.
  wait_for<TrackingStatus>([](const TrackingStatus& status) {
    return status.tracking && status.tracking_mode == TrackingMode::Hmd &&
           status.camera_orientation == CameraOrientation::FixedInverted && status.image_mask.lower == 0.5f &&
           status.auto_exposure_enabled && !status.images_on;
  });
  push<AggregateHintsUpdate>(3, std::vector<std::string>(1000, "hint"));
  push<StopTracking>(3);
  wait_for<TrackingStatus>([](const auto& status) { return !status.tracking; });
  // The hints were pushed before the stop, so they have been handled once the stop is reported.
  // Equal hints are not merged: all 1000 are still there.
  EXPECT_EQ(layer_.getRequestedHints(3).size(), 1000u);
}

TEST_F(CoreLayerTest, AnAcceptedFrameRateIsReported) {
  devices_.plug(3);
  layer_.start();
  wait_for_list(1);
  EXPECT_FALSE(layer_.setFPS(3, -1));
  EXPECT_TRUE(layer_.setFPS(3, 60));
  // The first update in the queue must already say 60, so the refused rate of -1 may not have
  // caused one.
  EXPECT_EQ(wait_for<FramerateUpdate>([](const auto&) { return true; })->frame_rate, 60);
}

// The layer is not even started here. Depending on the call, an unknown id gives an empty result,
// false or an exception, and callers depend on the exact text of the last.
TEST_F(CoreLayerTest, AnUnknownDeviceHasNothing) {
  EXPECT_EQ(layer_.getDefaultDeviceId(), std::nullopt);
  EXPECT_EQ(layer_.getGain(9), std::nullopt);
  EXPECT_EQ(layer_.getHandConfidences(9), std::nullopt);
  EXPECT_FALSE(layer_.setExposure(9, 1, true));
  EXPECT_FALSE(layer_.getCalibration(9));
  EXPECT_TRUE(layer_.getModelInfo(9).empty());

  const std::function<void()> invalid[] = {
      [&] { layer_.setDeviceTransform(9, Matrix4f::Identity(), 0); }, [&] { layer_.unsetDeviceTransform(9); },
      [&] { layer_.setImmersed(9, true); }, [&] { layer_.SetClassifierThresholds(9, 0, 0); }};
  for (const auto& call : invalid) EXPECT_EQ(ThrownText<std::runtime_error>(call), "Device ID is invalid");
  const std::function<void()> not_found[] = {[&] { layer_.setModel(9, "a"); }, [&] { layer_.isRecording(9); },
                                             [&] { layer_.startRecording(9, {}, false); },
                                             [&] { layer_.stopRecording(9); }};
  for (const auto& call : not_found)
    EXPECT_EQ(ThrownText<std::runtime_error>(call), "Could not find tracking runner with id: 9");
  // The id is unknown too, but the name is checked first.
  EXPECT_EQ(ThrownText<std::runtime_error>([&] { layer_.setModel(9, ""); }), "Model name is empty");
  EXPECT_EQ(ThrownText<std::invalid_argument>([&] { layer_.getCandidateModels(9, {}); }), "No such device: 9");
}

class MultiModelTest : public CoreLayerTest {
 protected:
  // The models have to be known to the creator before the mode is enabled, as requests refer to
  // them by archive name.
  void SetUp() override {
    creator_->models = {MakeModel(12), MakeModel(13)};
    devices_.plug(3);
    layer_.start();
    wait_for_list(1);
  }

  const std::vector<ICoreLayer::MultiModelRequest> models_{{"archive-12.zdat", true}, {"archive-13.zdat", {}}};
};

TEST_F(MultiModelTest, EachModelIsADeviceOfItsOwn) {
  EXPECT_EQ(ThrownText<std::runtime_error>([&] { layer_.disableMultiModelMode(); }), "Multi-model model is not active");
  EXPECT_EQ(ThrownText<std::runtime_error>([&] { layer_.enableMultiModelMode(3, {models_[0]}); }),
            "More than one model required for multi-model mode");
  EXPECT_EQ(ThrownText<std::invalid_argument>([&] { layer_.enableMultiModelMode(9, models_); }), "No such device: 9");
  // One unknown model makes the whole request fail. That the next call succeeds shows that the
  // failed attempts have not left the mode half active.
  EXPECT_THROW(layer_.enableMultiModelMode(3, {models_[0], {"missing", {}}}), std::runtime_error);

  layer_.enableMultiModelMode(3, models_);
  EXPECT_EQ(ThrownText<std::runtime_error>([&] { layer_.enableMultiModelMode(3, models_); }),
            "Multi-model mode already active");
  const auto list = wait_for<CoreDeviceList>([](const auto& event) { return event.devices.size() == 2; });
  // The flag becomes part of the serial number, which keeps two requests for the same archive
  // apart. A request without it keeps the plain name.
  EXPECT_EQ(list->devices[0].serial_number, "archive-12.zdat|bone_length_correction");
  EXPECT_EQ(list->devices[1].serial_number, "archive-13.zdat");
  EXPECT_EQ(list->devices[1].hardware_name, "Virtual Scripted");
  const uint32_t first = list->devices[0].device_id, second = list->devices[1].device_id;

  push<StartTracking>(first);
  push<StartTracking>(second);
  wait_for_frame(second);
  push<StopTracking>(first);
  std::this_thread::sleep_for(100ms);
  // The pause lets the stop take effect, and this empties the queue without waiting. A frame that
  // comes afterwards was therefore made while the first device had no client, and not left over
  // from before.
  while (layer_.get_next_event(0ms)) {
  }
  wait_for_frame(second);  // the other client goes on

  layer_.disableMultiModelMode();
  EXPECT_THAT(wait_for_list(1), ElementsAre(3));
  // Nobody has asked for the device itself, so it rests.
  const auto deadline = std::chrono::steady_clock::now() + 10s;
  while (layer_.get_next_event(300ms)) ASSERT_LT(std::chrono::steady_clock::now(), deadline);
}

TEST_F(MultiModelTest, BuildingTheModelsHoldsUpNobody) {
  // The first latch tells the test that a model is being built, the second keeps the build there
  // until the test has tried everything else.
  std::latch building(1), go_on(1);
  creator_->on_create_evaluator = [&, first = true](const Model& model) mutable {
    // Just the first evaluator may do this: there are more to build, and counting a latch down
    // below zero is undefined.
    if (std::exchange(first, false)) {
      building.count_down();
      go_on.wait();
    }
    return std::make_unique<StubEvaluator>(model);
  };
  // Needs a thread of its own, because the call does not return before go_on is counted down.
  auto enabled = std::async(std::launch::async, [this] { layer_.enableMultiModelMode(3, models_); });
  building.wait();
  // Whoever waited for the models would wait for ever.
  EXPECT_TRUE(layer_.getGain(3));
  EXPECT_FALSE(layer_.isRecording(3));
  EXPECT_TRUE(layer_.setExposure(3, 1000, false));
  devices_.plug(4);
  EXPECT_THAT(wait_for_list(2), ElementsAre(3, 4));
  // The device disappears in the middle of the build. The layer must notice this even though the
  // build holds up nothing else.
  devices_.unplug(3);
  EXPECT_THAT(wait_for_list(1), ElementsAre(4));
  go_on.count_down();
  // The device is looked up again after the build, and the error is the same as for an id that
  // never existed. Nothing of the mode may remain, as the next check shows.
  EXPECT_EQ(ThrownText<std::invalid_argument>([&] { enabled.get(); }), "No such device: 3");
  EXPECT_EQ(ThrownText<std::runtime_error>([&] { layer_.disableMultiModelMode(); }), "Multi-model model is not active");
}

TEST_F(CoreLayerTest, StopsSoonHoweverManyDevicesWaitForAFrame) {
  // Each read blocks for a second and yields no frame. The function is set after the device was
  // plugged in, which is early enough because the layer starts later.
  for (uint32_t id = 1; id <= 6; ++id)
    devices_.plug(id)->on_read = []() -> std::shared_ptr<ImageFrame> {
      std::this_thread::sleep_for(1s);
      return nullptr;
    };
  layer_.start();
  wait_for_list(6);
  for (uint32_t id = 1; id <= 6; ++id) push<StartTracking>(id);
  // Enough for the runners to be inside a read when the stop comes.
  std::this_thread::sleep_for(200ms);
  const auto start = std::chrono::steady_clock::now();
  layer_.stop();
  // Waiting for six reads one after the other could take up to 6 seconds, so the limit of 3
  // demands that the runners are told to stop before any of them is waited for.
  EXPECT_LT(std::chrono::steady_clock::now() - start, 3s);
  EXPECT_EQ(layer_.getGain(1), std::nullopt);

  layer_.start();
  wait_for_list(0);  // whoever listens learns that these are new runners
  wait_for_list(6);
}

// The settings file before the start, and the text of its mount correction afterwards.
struct MountingCase {
  const char* settings;
  const char* stored;
};

TEST(MountCorrectionSettings, AreSettledWhenTheServerStarts) {
  // Without a mount correction the older tilt_correction decides whether it is enabled, and the
  // string "0" counts as off; the tilt becomes 15. Where both exist, mount_correction wins.
  // Members that are not known, such as offset, survive.
  const MountingCase cases[] = {
      {"{}", R"({"enabled":true,"tilt":15.000000})"},
      {R"({"tilt_correction":"0"})", R"({"enabled":false,"tilt":15.000000})"},
      {R"({"mount_correction":{"enabled":true,"tilt":3},"tilt_correction":false})", R"({"enabled":true,"tilt":3})"},
      {R"({"mount_correction":{"enabled":true,"tilt":3,"offset":7}})", R"({"enabled":true,"offset":7,"tilt":3})"},
  };
  for (const auto& [settings, stored] : cases) {
    const TemporaryDirectory directory;
    Config config(directory.write("settings.json", settings));
    const MountCorrectionSetting mounting(config);
    // A second Config reads the file again, so this sees what was written to disk and not what the
    // first one holds in memory. The constructor above has done the writing.
    EXPECT_EQ(Config(directory.path() / "settings.json").Find("mount_correction")->ToString(), stored) << settings;
  }
}

TEST(MountCorrectionSettings, ConcernOneModelOnAHeadset) {
  Config config("");
  const MountCorrectionSetting mounting(config);
  const kr::KbRad4 calibration(std::vector{ExampleKbRad4Camera(), ExampleKbRad4Camera(-0.064f)});
  const Matrix4f none = Matrix4f::Identity();
  // The one combination that gets a correction. Each line below changes a single condition of it,
  // the mode, the model or the calibration, and must yield the identity.
  EXPECT_NE(mounting.transform(&calibration, "Quintar Controller 2", TrackingMode::Hmd), none);
  EXPECT_EQ(mounting.transform(&calibration, "Quintar Controller 2", TrackingMode::Desktop), none);
  EXPECT_EQ(mounting.transform(&calibration, "VRO350", TrackingMode::Hmd), none);
  EXPECT_EQ(mounting.transform(nullptr, "Quintar Controller 2", TrackingMode::Hmd), none);
}

TEST_F(CoreLayerTest, AnotherMountCorrectionIsListedAndStored) {
  layer_.start();
  wait_for_list(0);
  layer_.setMountCorrection(MountCorrection(false));
  // There is no device, so the list is as empty as before. It must be sent again all the same,
  // because the correction changes the transforms that a list carries.
  wait_for_list(0);
  EXPECT_FALSE(layer_.getMountCorrection().IsEnabled());
  EXPECT_EQ(Config(directory_.path() / "settings.json").Find("mount_correction")->Get("enabled"), JsonValue(false));
}

}  // namespace
