/*
 * Calls a ClientRegistry directly, without a worker, so each effect is there when the call
 * returns. Effects show up in two places: commands to devices, which the scripted core records as
 * text, and answers to clients, which wait in a queue until Answers turns them into text. Both
 * pile up until they are taken, so tests call forget() after their preparations and then compare
 * content and order. In the flag numbers 2 asks for images, 4 for the Hmd mode and 256 for the
 * Screentop mode, while 8 stands for pause and resume.
 */
#include "server/client_layer/ClientRegistry.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/CapturedLog.h"
#include "tests/TemporaryDirectory.h"
#include "tests/server/client_layer/ScriptedCore.h"

using namespace zell;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

using Texts = std::vector<std::string>;

// "flags 1: 6 serial", "list 1: serial serial"
struct Answers : IClientEventOutHandler {
  Texts texts;

  // A dash stands for an answer that names no device.
  void process(const ClientPolicyFlags& event) override {
    texts.push_back(
        fmt::format("flags {}: {} {}", event.client_id, event.policy_flags, event.device_serial.value_or("-")));
  }
  void process(const ClientDeviceList& event) override {
    std::string text = fmt::format("list {}:", event.client_id);
    for (const DeviceInfo& device : event.devices) text += " " + device.serial_number;
    texts.push_back(text);
  }
  // The remaining events leave no text, so they would go unnoticed in these tests.
  void process(const ClientCalibEvent&) override {}
  void process(const ClientImageEvent&) override {}
  void process(const ClientIMUEvent&) override {}
  void process(const ClientHeadPoseEvent&) override {}
  void process(const ClientTrackingEvent&) override {}
  void process(const ClientFiducialEvent&) override {}
  void process(const ClientDeviceTemperature&) override {}
};

class ClientRegistryTest : public testing::Test {
 protected:
  // Settings without surprises: pause and resume would add flag 8 to every answer.
  void use_settings(const std::string& json) {
    // The registry works on the config, so it has to go before the config is replaced. Clients and
    // devices known so far go with it, while recorded commands and queued answers stay.
    registry_.reset();
    config_.emplace(directory_.write("settings.json", json));
    registry_.emplace(*config_, core_, answers_);
  }
  void SetUp() override { use_settings(R"({"allow_pause_resume":false})"); }

  Texts answers() {
    Answers answers;
    while (const auto event = answers_.pop({})) event->accept(answers);
    return answers.texts;
  }
  Texts commands() { return core_.take_commands(); }
  // Both records are emptied, or the preparations would appear in the next comparison.
  void forget() {
    commands();
    answers();
  }

  void list(const std::vector<DeviceInfo>& devices) { registry_->update_devices(devices); }
  void connect(uint32_t id, bool multi_device_aware = false) { registry_->process(TestClient(id, multi_device_aware)); }
  void subscribe(uint32_t client, std::vector<std::string> serial_numbers) {
    DeviceSubscriptions event(client);
    event.serial_numbers = std::move(serial_numbers);
    registry_->process(event);
  }
  // With neither set nor clear bits this is a mere question about the current flags.
  void set_policy(uint32_t client, uint32_t set, uint32_t clear, std::optional<std::string> serial = {}) {
    PolicyFlagUpdate event(client);
    event.set_flags = set;
    event.clear_flags = clear;
    event.device_serial = std::move(serial);
    registry_->process(event);
  }
  void set_hints(uint32_t client, std::vector<std::string> hints, std::optional<std::string> serial = {}) {
    DeviceHintsUpdate event(client);
    event.hints = std::move(hints);
    event.device_serial = std::move(serial);
    registry_->process(event);
  }

  TemporaryDirectory directory_;
  ScriptedCore core_;
  EventQueue<ClientEventOut> answers_{"client_out"};
  std::optional<ClientConfig> config_;
  // Declared after the config, core and queue it is built from, so it is destroyed before them.
  std::optional<ClientRegistry> registry_;
};

// B comes after A in the lists and has the higher id, which makes it the newest device.
const DeviceInfo kA = TestDevice(3, "A"), kB = TestDevice(7, "B");

TEST_F(ClientRegistryTest, TheFirstSubscriberStartsADeviceAndTheLastOneStopsIt) {
  list({kA});
  // The orientation is sent as soon as a device is listed, before anybody uses it.
  EXPECT_THAT(commands(), ElementsAre("configure 3: orientation=fixed-normal"));
  connect(1);
  EXPECT_THAT(commands(), ElementsAre("configure 3: orientation=fixed-normal images=false mask=0 fiducials=false",
                                      "start 3", "hints 3: "));
  connect(2);
  // The device already runs, so a second subscriber only causes the hints to be sent again.
  EXPECT_THAT(commands(), ElementsAre("hints 3: "));
  registry_->process(ClientDisconnected(1));
  EXPECT_THAT(commands(), IsEmpty());
  registry_->process(ClientDisconnected(2));
  // A client that has already gone must not be counted off twice.
  registry_->process(ClientDisconnected(2));
  EXPECT_THAT(commands(), ElementsAre("stop 3"));
}

TEST_F(ClientRegistryTest, ADeviceStartsWithItsStoredSettings) {
  // Because of the stored pause the device is configured and given its hints, but no start command
  // follows.
  use_settings(R"({"paused":true,"cameras":{"A":{"camera_orientation":"inverted","lower_mask_fraction":0.5,
                   "tracking_mode":"hmd","fps":60}}})");
  list({kA});
  connect(1);
  EXPECT_THAT(
      commands(),
      ElementsAre("configure 3: mode=Hmd orientation=fixed-inverted",
                  "configure 3: orientation=fixed-inverted images=false mask=0.5 fps=60 fiducials=false", "hints 3: "));
}

TEST_F(ClientRegistryTest, ClientsThatKnowOneDeviceFollowTheNewest) {
  connect(1);
  // Client 2 picks its devices itself; client 1 is given one.
  connect(2, true);
  list({kA});
  subscribe(2, {"A"});
  EXPECT_THAT(answers(), ElementsAre("list 1: A", "list 2: A"));
  commands();

  list({kA, kB});
  // Only client 1 moves to the new device; client 2 keeps what it asked for.
  EXPECT_EQ(registry_->clients().at(1).subscriptions, std::vector<uint32_t>{7});
  EXPECT_EQ(registry_->clients().at(2).subscriptions, std::vector<uint32_t>{3});
  EXPECT_THAT(answers(), ElementsAre("list 1: A B", "list 2: A B"));
  commands();

  // The newest device stays, so nobody is moved.
  list({kB});
  // Client 2 was using A, but a device that has vanished gets no stop command.
  EXPECT_THAT(commands(), IsEmpty());
  EXPECT_THAT(registry_->clients().at(2).subscriptions, IsEmpty());
  list({});
  EXPECT_THAT(commands(), IsEmpty());
  // The answers to the last two lists come together here, the second of them without devices.
  EXPECT_THAT(answers(), ElementsAre("list 1: B", "list 2: B", "list 1:", "list 2:"));
}

TEST_F(ClientRegistryTest, LeavingADeviceForANewerOneStopsIt) {
  list({kA});
  connect(1);
  forget();
  list({kA, kB});
  // The old device is stopped before the new one starts.
  EXPECT_THAT(commands(), ElementsAre("configure 7: orientation=fixed-normal", "stop 3",
                                      "configure 7: orientation=fixed-normal images=false mask=0 fiducials=false",
                                      "start 7", "hints 7: "));
}

TEST_F(ClientRegistryTest, AListOfSubscriptionsReplacesTheOneBefore) {
  list({kA, kB, TestDevice(9, "C")});
  connect(1, true);
  subscribe(1, {"A", "C"});
  forget();
  // C is no longer named and has to stop, B is new, and A simply continues. The repeated A and the
  // unknown serial number cause no commands.
  subscribe(1, {"B", "A", "A", "unknown"});
  const Texts made = commands();
  // One stop, then configure, start and hints for B.
  ASSERT_EQ(made.size(), 4u);
  EXPECT_EQ(made[0], "stop 9");
  EXPECT_EQ(made[2], "start 7");
  // The same devices in another order are no change.
  subscribe(1, {"A", "B"});
  EXPECT_THAT(commands(), IsEmpty());
  // An empty list gives up all devices.
  subscribe(1, {});
  EXPECT_THAT(commands(), ElementsAre("stop 3", "stop 7"));
  connect(2);
  forget();
  subscribe(2, {"A"});  // has one device at a time, which it can't choose
  EXPECT_THAT(commands(), IsEmpty());
}

TEST_F(ClientRegistryTest, ASecondConnectOnlyChangesTheOrigin) {
  list({kA});
  connect(1);
  forget();
  // Connects under the same id with another origin, and its subscription has to survive that.
  registry_->process(TestClient(1, false, false));
  EXPECT_THAT(commands(), IsEmpty());
  EXPECT_EQ(registry_->clients().at(1).subscriptions.size(), 1u);
  EXPECT_EQ(registry_->clients().at(1).status.origin(), OriginCamZero);
}

TEST_F(ClientRegistryTest, RequestsOfUnknownClientsChangeNothing) {
  list({kA});
  forget();
  CapturedLog log;
  registry_->process(DeviceListQuery(5));
  registry_->process(HeadsetNameUpdate(5));
  registry_->process(ClassifierThresholdsUpdate(5));
  registry_->process(LegacyPolicyFlagUpdate(5));
  registry_->process(ClientDisconnected(5));
  set_hints(5, {"a"});
  set_policy(5, 2, 0);
  subscribe(5, {"A"});
  // Four of the eight requests are logged; the others are dropped silently.
  EXPECT_THAT(log.messages(), ElementsAre("DeviceListQuery recieved from client with no requested origin",
                                          "Failed attempt to set host device name.",
                                          "Failed attempt to update threshold: client 5 doesn't exist.",
                                          "Failed attempt to update hints: client 5 doesn't exist."));
  EXPECT_THAT(commands(), IsEmpty());
  EXPECT_THAT(answers(), IsEmpty());
}

TEST_F(ClientRegistryTest, ImagesStayOnWhileAnybodyWantsThem) {
  list({kA});
  connect(1);
  connect(2);
  forget();
  set_policy(1, 2, 0);
  set_policy(2, 2, 0);
  // The second wish is passed on too, although images are already on.
  EXPECT_THAT(commands(), ElementsAre("configure 3: images=true", "configure 3: images=true"));
  EXPECT_THAT(answers(), ElementsAre("flags 1: 2 -", "flags 2: 2 -"));
  // Client 2 still wants images, so nothing is sent until it gives them up as well.
  set_policy(1, 0, 2);
  EXPECT_THAT(commands(), IsEmpty());
  set_policy(2, 0, 2);
  EXPECT_THAT(commands(), ElementsAre("configure 3: images=false"));
  answers();
  // The same bit is both set and cleared, and such a request gets no answer.
  set_policy(2, 2, 2);  // contradicts itself
  EXPECT_THAT(answers(), IsEmpty());
}

TEST_F(ClientRegistryTest, AModeChosenBeforeThereIsADeviceWaitsForIt) {
  // Pause and resume are allowed by default, which is why flag 8 appears in the answer.
  use_settings("{}");
  connect(1);
  set_policy(1, 4, 0);
  set_policy(1, 0, 0);  // a question changes nothing
  // Only the question is answered, and without flag 4, since no device has taken on the mode yet.
  EXPECT_THAT(answers(), ElementsAre("flags 1: 8 -"));
  list({kA});
  // The first command belongs to the listing of the device; the second is the full configuration
  // at its start, which carries the mode that waited.
  EXPECT_EQ(commands().at(1),
            "configure 3: mode=Hmd orientation=fixed-normal images=false mask=0 exposure=false fiducials=false");
  EXPECT_EQ(config_->tracking_mode("A"), TrackingMode::Hmd);
}

TEST_F(ClientRegistryTest, SubscribersLearnOfAnotherTrackingMode) {
  list({kA, kB});
  connect(1, true);
  connect(2);
  subscribe(1, {"A", "B"});
  forget();
  // Sets the bit for Hmd and clears the one for Screentop on device A alone.
  set_policy(1, 4, 256, "A");
  EXPECT_THAT(commands(), ElementsAre("configure 3: mode=Hmd"));
  EXPECT_THAT(answers(), IsEmpty());  // until the device has changed

  TrackingStatus status;
  status.device_id = 7;
  status.tracking_mode = TrackingMode::Screentop;
  status.tracking = true;
  registry_->update_status(status);
  // Both clients use B. The one that knows several devices is told which one is meant, the other
  // gets no serial number.
  EXPECT_THAT(answers(), ElementsAre("flags 1: 256 B", "flags 2: 256 -"));
  EXPECT_TRUE(registry_->find_device(7)->streaming);
  // A status that brings no new mode is not worth an answer.
  registry_->update_status(status);
  EXPECT_THAT(answers(), IsEmpty());

  registry_->process(DeviceListQuery(1));
  const auto event = std::dynamic_pointer_cast<const ClientDeviceList>(answers_.pop({}));
  ASSERT_TRUE(event);
  // What the status said is kept with the device and appears in later lists.
  EXPECT_TRUE(event->devices.back().tracking);
}

TEST_F(ClientRegistryTest, OldClientsSendAllFlagsAtOnce) {
  use_settings("{}");
  list({kA});
  connect(1);
  forget();
  LegacyPolicyFlagUpdate update(1);
  // The whole set of flags is sent, so equal flags mean no change; there is an answer but no
  // command.
  update.policy_flags = 8;  // as they are
  registry_->process(update);
  EXPECT_THAT(commands(), IsEmpty());
  EXPECT_THAT(answers(), ElementsAre("flags 1: 8 -"));
  update.policy_flags = 2 | 256;
  registry_->process(update);
  EXPECT_THAT(commands(), ElementsAre("configure 3: mode=Screentop images=true"));
  // The sum of 2, 8 and 256: flag 8 stays although the update left it out. Mode and images went
  // out in a single command.
  EXPECT_THAT(answers(), ElementsAre("flags 1: 266 -"));
}

TEST_F(ClientRegistryTest, PausingStopsTheDevicesThatAreUsed) {
  list({kA, kB});
  connect(1);
  forget();
  PauseUpdate pause(1);
  pause.paused = true;
  registry_->process(pause);  // not allowed in these settings
  EXPECT_THAT(commands(), IsEmpty());
  registry_->apply_paused(true);
  registry_->apply_paused(false);
  // Client 1 follows device 7, so the idle device 3 is neither stopped nor started.
  EXPECT_THAT(commands(), ElementsAre("stop 7", "start 7"));
}

TEST_F(ClientRegistryTest, HintsOfTheLatestClientComeFirst) {
  // The number among the default hints is sent as the text 3.
  use_settings(R"({"mandatory_hints":["always"],"default_hints":["none",3]})");
  list({kA});
  connect(1);
  connect(2);
  // Mandatory hints lead, and the defaults follow as long as no client has hints of its own.
  EXPECT_EQ(commands().back(), "hints 3: always none 3");
  set_hints(1, {"a"});
  set_hints(2, {"b", "always"});
  // The first client's hints replace the defaults. Those of the second go ahead of them, and the
  // repeated word is not removed.
  EXPECT_THAT(commands(), ElementsAre("hints 3: always a", "hints 3: always b always a"));
  // An empty list withdraws the hints of client 1.
  set_hints(1, {}, "A");
  set_hints(1, {"x"}, "B");  // not its device
  // A list this long is ignored: it causes no command here, and the defaults return below once
  // client 2 has left.
  set_hints(1, Texts(1000, "x"));
  EXPECT_THAT(commands(), ElementsAre("hints 3: always b always"));
  registry_->process(ClientDisconnected(2));
  EXPECT_THAT(commands(), ElementsAre("hints 3: always none 3"));
}

TEST_F(ClientRegistryTest, HintsSurviveDevicesAndClientsThatHaveGone) {
  list({kA});
  connect(1, true);
  connect(2, true);
  subscribe(1, {"A"});
  subscribe(2, {"A"});
  set_hints(1, {"a"});
  list({});
  // Client 1 leaves while the device is away, so its hints must not come back with the device.
  registry_->process(ClientDisconnected(1));
  list({kA});
  forget();
  // A returning device has lost its subscribers, so the client has to ask for it again.
  subscribe(2, {"A"});
  set_hints(2, {"b"});
  EXPECT_EQ(commands().back(), "hints 3: b");
}

TEST_F(ClientRegistryTest, ThresholdsGoToTheDeviceTheyName) {
  list({kA, kB});
  connect(1, true);
  subscribe(1, {"A", "B"});
  forget();
  ClassifierThresholdsUpdate update(1);
  update.thresholds = {0.5f, 0.25f};
  // Names no device and so reaches only the first of the client's two.
  registry_->process(update);
  update.device_serial = "B";
  registry_->process(update);
  // No such device is listed, so nothing is sent.
  update.device_serial = "C";
  registry_->process(update);
  EXPECT_THAT(commands(), ElementsAre("thresholds 3: 0.5 0.25", "thresholds 7: 0.5 0.25"));
}

TEST_F(ClientRegistryTest, FiducialTrackingEndsWithTheLastClientThatWantsIt) {
  list({kA});
  ClientConnected wants_fiducials = TestClient(1);
  wants_fiducials.fiducial_tracking = true;
  // Keeps the device running throughout, so that only the fiducial setting changes when client 1
  // leaves.
  connect(5);
  forget();
  registry_->process(wants_fiducials);
  EXPECT_EQ(commands().front(), "configure 3: fiducials=true");
  registry_->process(ClientDisconnected(1));
  EXPECT_THAT(commands(), ElementsAre("configure 3: fiducials=false"));
}

TEST_F(ClientRegistryTest, AKnownHeadsetPlacesTheDevicesThatTheUserHasNotPlaced) {
  DeviceInfo placed = kB;
  // Marks B as placed by the user, so the headset's name must not move it.
  placed.has_custom_device_transform = true;
  list({kA, placed});
  connect(1);
  HeadsetNameUpdate headset(1);
  headset.headset_name = "Pico Neo 3";
  registry_->process(headset);
  forget();
  registry_->process(DeviceListQuery(1));
  const auto event = std::dynamic_pointer_cast<const ClientDeviceList>(answers_.pop({}));
  ASSERT_TRUE(event && event->devices.size() == 2);
  // The name alone shifts device A along z.
  EXPECT_FLOAT_EQ((*event->devices[0].client_device_transform)(2, 3), -0.075f);
  EXPECT_EQ(*event->devices[1].client_device_transform, Matrix4f::Identity());
}

}  // namespace
