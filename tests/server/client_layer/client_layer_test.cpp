/*
 * Runs a ClientLayer with its worker between a scripted core and made-up clients. Device lists
 * enter through the core, client requests through push_event, and the effects are read as answers,
 * as command texts from the core and as the stored settings file. Requests are handled on the
 * worker, so a test calls settle() before it looks at what they did. settle() asks in the name of
 * client 100, which therefore has to be connected first.
 */
#include "server/client_layer/ClientLayer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/TemporaryDirectory.h"
#include "tests/server/client_layer/ScriptedCore.h"

using namespace zell;
using namespace std::chrono_literals;
using testing::ElementsAre;

namespace {

class ClientLayerTest : public testing::Test {
 protected:
  ClientLayerTest() { layer_.start(); }

  void list(const std::vector<DeviceInfo>& devices) {
    auto event = std::make_shared<CoreDeviceList>();
    event->devices = devices;
    core_.report(event);
  }
  template <typename Event>
  void push(const Event& event) {
    layer_.push_event(std::make_shared<Event>(event));
  }
  // Returns when everything before has been handled.
  void settle() {
    // Older lists for client 100 must be gone, or the loop below would take one of them for the
    // answer to its own query.
    while (layer_.get_next_event(100ms)) {
    }
    push(DeviceListQuery(100));
    while (const auto event = layer_.get_next_event(5s))
      if (event->client_id == 100 && std::dynamic_pointer_cast<const ClientDeviceList>(event)) return;
    // Leaves settle() only; the test that called it goes on, marked as failed.
    FAIL() << "the worker does not answer";
  }
  JsonValue stored() {
    JsonValue document;
    EXPECT_TRUE(JsonValue::Parse(directory_.read("settings.json"), document));
    return document;
  }

  TemporaryDirectory directory_;
  ScriptedCore core_;
  // Comes after the core and the directory because it is built from them and has to be destroyed
  // before them.
  ClientLayer layer_{core_, directory_.path() / "settings.json"};
};

TEST_F(ClientLayerTest, AFloodOfRequestsHoldsUpNobody) {
  push(TestClient(1));
  push(TestClient(100));
  list({TestDevice(3, "A")});
  settle();
  const auto start = std::chrono::steady_clock::now();
  DeviceHintsUpdate hints(1);
  hints.hints.assign(1000, "hint");
  // A million hint strings in all, far more than a worker could pass on one by one if it waited
  // for the device each time.
  for (int i = 0; i < 1000; ++i) push(hints);
  settle();  // no device says anything meanwhile
  EXPECT_LT(std::chrono::steady_clock::now() - start, 5s);
}

TEST_F(ClientLayerTest, StopsAtOnceAndGoesOnWhereItStopped) {
  push(TestClient(100));
  const auto start = std::chrono::steady_clock::now();
  layer_.stop();
  // A second stop has to return as quickly as the first.
  layer_.stop();
  EXPECT_LT(std::chrono::steady_clock::now() - start, 1s);
  layer_.start();
  // Client 100 connected before the stop, so an answer now shows that stopping did not lose it.
  settle();
}

TEST_F(ClientLayerTest, SettingsAreStoredAndReachTheDevices) {
  push(TestClient(100));
  auto desktop = TestDevice(3, "A"), headset = TestDevice(7, "B");
  headset.tracking_mode = TrackingMode::Hmd;
  // Client 100 follows the newest device only, so 7 is in use and 3 is idle in all that follows.
  list({desktop, headset});
  settle();
  core_.take_commands();

  layer_.set_paused(true);
  EXPECT_EQ(stored().Get("paused"), JsonValue(true));
  EXPECT_TRUE(layer_.get_paused());
  EXPECT_THAT(core_.take_commands(), ElementsAre("stop 7"));

  layer_.set_allow_images(false);
  // Repeating a value sends nothing: one command per device is expected below, not two.
  layer_.set_allow_images(false);
  EXPECT_EQ(stored().Get("allow_images"), JsonValue(false));
  EXPECT_THAT(core_.take_commands(), ElementsAre("configure 3: images=false", "configure 7: images=false"));
  PolicyFlagUpdate images(100);
  images.set_flags = 2;
  push(images);
  // The wish for images has to be registered before they are allowed again, since set_allow_images
  // acts at once and push does not.
  settle();
  layer_.set_allow_images(true);
  // Device 3 gets no command because no client that wants images uses it.
  EXPECT_THAT(core_.take_commands(), ElementsAre("configure 7: images=true"));

  EXPECT_TRUE(layer_.set_camera_orientation(3, CameraOrientation::FixedInverted));
  // Automatic is refused, and so is a device that is not listed.
  EXPECT_FALSE(layer_.set_camera_orientation(3, CameraOrientation::Automatic));
  EXPECT_FALSE(layer_.set_camera_orientation(4, CameraOrientation::FixedInverted));
  EXPECT_EQ(layer_.get_camera_orientation(3), CameraOrientation::FixedNormal);  // until the device says otherwise
  layer_.set_image_mask(3, {.lower = 0.5f});
  layer_.set_image_mask(4, {.lower = 0.5f});
  // Unlike the orientation, the mask reads back as set without waiting for the device.
  EXPECT_EQ(layer_.get_image_mask(3).lower, 0.5f);
  EXPECT_EQ(layer_.get_image_mask(4), MaskConfig());
  // Stored under the serial number, not under the id 3.
  EXPECT_EQ(stored().Get("cameras").Get("A").Get("camera_orientation").AsString(), "fixed-inverted");
  EXPECT_THAT(core_.take_commands(), ElementsAre("configure 3: orientation=fixed-inverted", "configure 3: mask=0.5"));

  layer_.set_autoexposure_enabled(TrackingMode::Hmd, true);
  // No device is in this mode, so the value is kept without a command.
  layer_.set_autoexposure_enabled(TrackingMode::Screentop, true);
  EXPECT_TRUE(layer_.get_autoexposure_enabled(TrackingMode::Screentop));
  layer_.set_frame_subtraction(false);
  EXPECT_EQ(stored().Get("frame_subtraction"), JsonValue(false));
  // Already on, so only the switch to false shows up in the commands.
  layer_.set_isp_enabled(true);
  layer_.set_isp_enabled(false);
  layer_.set_model_evaluation_paused(true);
  EXPECT_THAT(core_.take_commands(),
              ElementsAre("configure 7: exposure=true", "configure 3: subtraction=false",
                          "configure 7: subtraction=false", "configure 3: isp=false", "configure 7: isp=false",
                          "configure 3: paused=true", "configure 7: paused=true"));
  layer_.set_hand_scale_factor(1.5f);
  EXPECT_EQ(stored().Get("scale_factor").AsFloat(), 1.5f);
}

TEST_F(ClientLayerTest, DescribesTheDevices) {
  EXPECT_TRUE(layer_.get_devices().empty());
  push(TestClient(100));
  DeviceInfo device = TestDevice(3, "a\"b");
  device.firmware_version = "1.2";
  device.usb_speed = 3;
  list({device});
  settle();
  const auto devices = layer_.get_devices();
  ASSERT_EQ(devices.size(), 1u);
  // One client is counted because 100 follows the device. Streaming is false as no status was
  // reported, and the quote in the serial number has to be escaped.
  EXPECT_EQ(
      ToJson(devices[0]),
      R"({"id":3,"type":"VRO350","clients":1,"streaming":false,"serial_number":"a\"b", "device_firmware":"1.2"})");
  EXPECT_EQ(layer_.get_device_info(3)->usb_speed, 3);
  EXPECT_EQ(layer_.get_device_info(4), std::nullopt);
}

}  // namespace
