// The core and the client layer together, with everything happening at once.
#include <gtest/gtest.h>

#include <algorithm>
#include <thread>

#include "server/client_layer/ClientLayer.h"
#include "server/core_layer/CoreLayer.h"
#include "tests/TemporaryDirectory.h"
#include "tests/server/core_layer/StubDevices.h"

using namespace zell;
using namespace std::chrono_literals;

namespace {

// The devices that stay plugged in at a time, and the number of client ids that take turns.
constexpr uint32_t kDevices = 4, kClients = 6;

// The client layer works on top of the core, so it starts after it and stops before it.
class BothLayers : public testing::Test {
 protected:
  BothLayers() {
    core_.start();
    clients_.start();
  }
  ~BothLayers() override {
    clients_.stop();
    core_.stop();
  }

  // Odd ids ask for the device center origin and even ones do not, so both kinds come and go. The
  // pause gives the layers time to act on the connection before it ends.
  void connect_and_leave(uint32_t client) {
    auto event = std::make_shared<ClientConnected>(client);
    event->device_center_origin = client % 2;
    clients_.push_event(std::move(event));
    auto hints = std::make_shared<DeviceHintsUpdate>(client);
    hints->hints = {"hint"};
    clients_.push_event(std::move(hints));
    std::this_thread::sleep_for(5ms);
    clients_.push_event(std::make_shared<ClientDisconnected>(client));
  }

  // The id is just a turn counter and often belongs to no device, so these calls also run into
  // unknown ids. Their results do not matter here; they are made to collide with the other
  // threads.
  void ask_for_everything(uint32_t device) {
    core_.getGain(device);
    core_.setFPS(device, 30 + device);
    core_.setMountCorrection(MountCorrection(device % 2));
    clients_.set_camera_orientation(device, CameraOrientation::FixedInverted);
    clients_.set_paused(false);
    clients_.get_devices();
  }

  // Drops everything else.
  void wait_for_frame_of(const std::string& serial_number) {
    // The 10 seconds apply to each event, not to the whole wait. FAIL leaves this function only,
    // so the calling test runs on after it.
    while (const auto event = clients_.get_next_event(10s))
      if (const auto frame = std::dynamic_pointer_cast<const ClientTrackingEvent>(event);
          frame && frame->serial_number == serial_number)
        return;
    FAIL() << "no frame of " << serial_number;
  }

  // Members are destroyed in reverse order, so what the layers refer to must be declared before
  // them: the core outlives the clients, and the config, devices and registry outlive the core.
  TemporaryDirectory directory_;
  Config config_{directory_.path() / "settings.json"};
  StubDevices devices_;
  StubRegistry registry_;
  CoreLayer core_{config_, devices_, registry_, RunnersWith(std::make_shared<StubCreator>())};
  ClientLayer clients_{core_, directory_.path() / "settings.json"};
};

TEST_F(BothLayers, FramesKeepFlowingWhileEverythingChanges) {
  // The destructor of a jthread requests the stop and joins, so leaving the block below ends all
  // three threads before the calm part begins.
  const auto until_stopped = [](auto action) {
    return std::jthread([action](const std::stop_token& stop) mutable {
      for (uint32_t turn = 0; !stop.stop_requested(); ++turn) action(turn);
    });
  };
  {
    // Every device gets a new id when it comes back, as real ones do.
    const auto cameras = until_stopped([this](uint32_t turn) {
      devices_.plug(turn + 1);
      // Turn 4 plugs in device 5 and unplugs device 1, which leaves 2 to 5. From then on four
      // devices remain after each turn.
      if (turn >= kDevices) devices_.unplug(turn + 1 - kDevices);
      std::this_thread::sleep_for(20ms);
    });
    const auto applications = until_stopped([this](uint32_t turn) { connect_and_leave(1 + turn % kClients); });
    const auto control = until_stopped([this](uint32_t turn) { ask_for_everything(turn); });

    const auto end = std::chrono::steady_clock::now() + 2s;
    while (std::chrono::steady_clock::now() < end) clients_.get_next_event(50ms);
  }
  // When all has calmed down, a client gets the newest device's frames, each of them once.
  clients_.push_event(std::make_shared<ClientConnected>(99));
  // Ids were given out in ascending order and the list is sorted, so the last id is the device
  // plugged in last.
  const uint32_t newest = devices_.GetDeviceIds().back();
  int64_t last_frame = -1;
  for (int frames = 0; frames < 20;) {
    const auto event = clients_.get_next_event(10s);
    ASSERT_TRUE(event);
    const auto frame = std::dynamic_pointer_cast<const ClientTrackingEvent>(event);
    // Frames from the busy phase may still be queued for clients that have left. Those for client
    // 99 alone count.
    if (!frame || frame->client_ids != std::vector<uint32_t>{99}) continue;
    EXPECT_EQ(frame->event.device_id, newest);
    // Strictly greater, so a frame that came twice would fail. Starting from -1 lets a frame with
    // id 0 pass.
    EXPECT_GT(frame->event.hands.frame_id, last_frame);
    last_frame = frame->event.hands.frame_id;
    ++frames;
  }
  // Only the device that is used goes on tracking.
  const auto is_settled = [&] {
    const auto devices = clients_.get_devices();
    return std::all_of(devices.begin(), devices.end(), [&](const DeviceSummary& device) {
      // The comparison with the newest id counts as 1 or 0: the newest device must have one client
      // and stream, each other one no client and no stream.
      return device.clients == (device.id == newest) && device.streaming == (device.id == newest);
    });
  };
  // Clients that left and runners that stop are noticed with some delay, so this polls for about
  // 10 seconds at most, taking events along the way.
  for (int tries = 0; tries < 1000 && !is_settled(); ++tries) clients_.get_next_event(10ms);
  EXPECT_TRUE(is_settled());
}

TEST_F(BothLayers, AClientFollowsItsDeviceThroughMultiModelMode) {
  devices_.plug(1);
  clients_.push_event(std::make_shared<ClientConnected>(1));
  // The same archive twice is allowed. The flag adds a suffix to the first one's serial number, so
  // the plain name waited for below belongs to the second.
  const std::vector<ICoreLayer::MultiModelRequest> models{{"archive-12.zdat", true}, {"archive-12.zdat", {}}};
  for (int turn = 0; turn < 5; ++turn) {
    wait_for_frame_of("S1");
    core_.enableMultiModelMode(1, models);
    wait_for_frame_of("archive-12.zdat");
    core_.disableMultiModelMode();
  }
  wait_for_frame_of("S1");

  // The mode may end before the client has followed.
  core_.enableMultiModelMode(1, models);
  // Nothing is read between the two calls, so the client may still be on its way to the virtual
  // device when that vanishes.
  core_.disableMultiModelMode();
  std::this_thread::sleep_for(100ms);  // frames from before are stale by then
  wait_for_frame_of("S1");
}

TEST_F(BothLayers, ADeviceThatRestartedInMultiModelModeIsListedAsTracking) {
  const std::vector<ICoreLayer::MultiModelRequest> models{{"archive-12.zdat", true}, {"archive-12.zdat", {}}};
  devices_.plug(1);
  clients_.push_event(std::make_shared<ClientConnected>(1));
  for (int turn = 0; turn < 5; ++turn) {
    wait_for_frame_of("S1");
    core_.enableMultiModelMode(1, models);
    wait_for_frame_of("archive-12.zdat");
    devices_.plug(1);  // another object with the same id
    core_.disableMultiModelMode();
    std::this_thread::sleep_for(150ms);  // the old runner's last report has come
    wait_for_frame_of("S1");
    // The frame shows that the new runner tracks. The list must agree, even though the old runner
    // of the same id has reported its stop in the meantime.
    EXPECT_TRUE(clients_.get_devices().at(0).streaming);
  }
}

}  // namespace
