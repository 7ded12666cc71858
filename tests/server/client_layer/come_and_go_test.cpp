// Devices and clients come and go in any order while frames flow.
#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

#include "server/client_layer/ClientBroadcaster.h"
#include "server/client_layer/ClientRegistry.h"
#include "tests/TemporaryDirectory.h"
#include "tests/server/client_layer/ScriptedCore.h"

using namespace zell;

namespace {

// Ids stay below ten here, because follow_commands() reads the device from a single digit.
std::string SerialOf(uint32_t device) {
  return "S" + std::to_string(device);
}

// Keeps a plain account of who should get what, and compares.
class ComeAndGo : public testing::Test {
 protected:
  struct Expected {
    bool multi_device_aware, device_center;
    // What the client last asked for, cut down to plugged devices. It counts only for clients that
    // are aware of several devices.
    std::set<uint32_t> devices;
  };

  // The limit has to be at least 1; with 0 the upper end would wrap round to the largest value.
  uint32_t any_below(uint32_t limit) { return std::uniform_int_distribution<uint32_t>(0, limit - 1)(random_); }

  void plug_or_unplug(uint32_t device) {
    // erase returns 0 if the device was not plugged in, and then it is added.
    if (!devices_.erase(device)) devices_.insert(device);
    // A device that is pulled out gets no stop command, so the account has to drop it here. Its
    // subscriptions end too and do not return with it.
    running_.erase(device);
    for (auto& [id, client] : clients_) client.devices.erase(device);
    CoreDeviceList list;
    for (const uint32_t id : devices_) list.devices.push_back(TestDevice(id, SerialOf(id)));
    broadcaster_.process(list);

    std::set<uint32_t> told;
    while (const auto event = out_.pop({}))
      if (const auto answer = std::dynamic_pointer_cast<const ClientDeviceList>(event)) {
        // insert fails on a second list for the same client, so each client must get exactly one.
        EXPECT_TRUE(told.insert(answer->client_id).second);
        EXPECT_EQ(answer->devices.size(), devices_.size());
      }
    EXPECT_EQ(told.size(), clients_.size());
  }

  void connect(uint32_t client, bool multi_device_aware, bool device_center) {
    registry_.process(TestClient(client, multi_device_aware, device_center));
    // A known client keeps its entry: connecting again changes only the origin, not its awareness
    // or its devices.
    clients_.try_emplace(client, Expected{multi_device_aware, device_center, {}}).first->second.device_center =
        device_center;
  }

  void disconnect(uint32_t client) {
    registry_.process(ClientDisconnected(client));
    clients_.erase(client);
  }

  void subscribe(uint32_t client) {
    DeviceSubscriptions event(client);
    std::set<uint32_t> wanted;
    for (uint32_t device = 1; device <= 5; ++device) {
      if (any_below(2)) continue;
      // Unplugged devices are asked for as well, but only plugged ones are expected.
      event.serial_numbers.push_back(SerialOf(device));
      if (devices_.contains(device)) wanted.insert(device);
    }
    registry_.process(event);
    if (clients_.contains(client)) clients_.at(client).devices = wanted;
  }

  void follow_commands() {
    for (const std::string& command : core_.take_commands()) {
      const uint32_t device = command.back() - '0';
      if (command.starts_with("start")) {
        // Fails if a running device is started again; the branch below fails if an idle one is
        // stopped.
        EXPECT_TRUE(running_.insert(device).second);
      } else if (command.starts_with("stop")) {
        EXPECT_EQ(running_.erase(device), 1u);
      }
    }
  }

  void check_frames() {
    while (out_.pop({})) {
    }
    for (const uint32_t device : devices_) {
      std::vector<uint32_t> center, camera;
      for (const auto& [id, client] : clients_) {
        // A client that knows one device gets the one with the highest id. With 2 and 4 plugged
        // in, only frames of 4 are meant for it.
        const bool wants = client.multi_device_aware ? client.devices.contains(device) : device == *devices_.rbegin();
        if (wants) (client.device_center ? center : camera).push_back(id);
      }
      EXPECT_EQ(running_.contains(device), !center.empty() || !camera.empty());
      broadcaster_.process(EventOfDevice<CoreTrackingEvent>(device));
      // Clients with the same origin share one event, and the device centre comes first. The ids
      // are in ascending order because the map was walked that way.
      for (const auto& ids : {center, camera}) {
        if (ids.empty()) continue;
        const auto event = std::dynamic_pointer_cast<const ClientTrackingEvent>(out_.pop({}));
        ASSERT_TRUE(event);
        EXPECT_EQ(event->client_ids, ids);
      }
      EXPECT_FALSE(out_.pop({}));
    }
  }

  // A fixed seed makes a failing step come up again in the next run.
  std::mt19937 random_{1};
  std::map<uint32_t, Expected> clients_;
  std::set<uint32_t> devices_;
  std::set<uint32_t> running_;  // as the commands say

  TemporaryDirectory directory_;
  ScriptedCore core_;
  EventQueue<ClientEventOut> out_{"client_out"};
  ClientConfig config_{directory_.path() / "settings.json"};
  ClientRegistry registry_{config_, core_, out_};
  ClientBroadcaster broadcaster_{config_, registry_, out_};
};

TEST_F(ComeAndGo, EverybodyGetsEveryListAndTheirFramesOnce) {
  // Stops at the first failing step, since the account may no longer fit afterwards.
  for (int step = 0; step < 3000 && !HasFailure(); ++step) {
    SCOPED_TRACE(step);
    const uint32_t client = any_below(6), action = any_below(10);
    if (action < 3) {
      plug_or_unplug(1 + any_below(5));
    } else if (action < 6) {
      connect(client, any_below(2), any_below(2));
    } else if (action < 7) {
      disconnect(client);
    } else {
      subscribe(client);
    }
    // Must precede check_frames(), which compares the running devices with those in use.
    follow_commands();
    check_frames();
  }
}

}  // namespace
