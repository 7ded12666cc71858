// The server sees one consistent set of cameras, whatever the single ones do.
#include "cameras/device_layer/DeviceLayer.h"

#include <gmock/gmock.h>

#include <condition_variable>

#include "cameras/capture/fake/CaptureDevice.h"
#include "tests/cameras/ScriptedVideo.h"
#include "tests/cameras/StubUvcDevice.h"
#include "tests/cameras/UserDirectory.h"

namespace zell {
namespace {

using testing::ElementsAre;

// Drives a DeviceLayer with a scripted manager and checks which devices it shows after each
// refresh. Tests plug devices into StubManager, whose on_device_change makes the layer refresh on
// another thread. CountingListener counts the finished refreshes, so that tests wait for a number
// instead of sleeping. In DeviceLayerTest, start() builds the layer and waits for the first
// refresh, and refresh() asks for one more. Devices plugged before start() cause no callback and
// are found by the first refresh.
class StubManager : public CaptureDeviceManager {
 public:
  bool works = true;
  mutable std::mutex gate;  // whoever holds it keeps refreshes from starting

  // The lock ends before the callback runs, since mutex_ is not recursive and a refresh takes it
  // again through get_device_ids(). A device under a taken id is replaced.
  void plug(uint32_t id, std::shared_ptr<CaptureDevice> device) {
    {
      std::lock_guard lock(mutex_);
      devices_[id] = std::move(device);
    }
    if (on_device_change) on_device_change();
  }
  void unplug(uint32_t id) {
    remove_device(id);
    if (on_device_change) on_device_change();
  }

  bool initialise() override { return works; }
  void shutdown() override {}
  bool is_initialised() const override {
    std::lock_guard lock(gate);
    return works;
  }
  std::vector<uint32_t> get_device_ids() override {
    std::lock_guard lock(mutex_);
    std::vector<uint32_t> ids;
    for (const auto& [id, device] : devices_) ids.push_back(id);
    return ids;
  }
  std::shared_ptr<CaptureDevice> get_device(uint32_t id) override {
    std::lock_guard lock(mutex_);
    const auto found = devices_.find(id);
    return found == devices_.end() ? nullptr : found->second;
  }
  // Calls no callback, unlike unplug(), so a layer that drops a device during a refresh does not
  // start another one.
  void remove_device(uint32_t id) override {
    std::lock_guard lock(mutex_);
    devices_.erase(id);
  }
  bool reboot_device(uint32_t id) override { return get_device(id) != nullptr; }

 private:
  std::mutex mutex_;
  std::map<uint32_t, std::shared_ptr<CaptureDevice>> devices_;
};

class CountingListener : public DeviceUpdateListener {
 public:
  void DevicesUpdated() override {
    std::lock_guard lock(mutex_);
    ++updates_;
    updated_.notify_all();
  }
  // Waits for a total, not for the next update, so one that came before the call still counts.
  void wait_for(int updates) {
    std::unique_lock lock(mutex_);
    ASSERT_TRUE(updated_.wait_for(lock, std::chrono::seconds(30), [&] { return updates_ >= updates; }));
  }
  int updates() {
    std::lock_guard lock(mutex_);
    return updates_;
  }

 private:
  std::mutex mutex_;
  std::condition_variable updated_;
  int updates_ = 0;
};

class RefusingDevice : public fake::CaptureDevice {
 public:
  RefusingDevice() : fake::CaptureDevice(9, {}, std::make_unique<ScriptedVideo>(std::vector<uint64_t>{})) {}
  bool open() override { return false; }
};

class DeviceLayerTest : public UserDirectoryTest {
 protected:
  // A layer over the stub manager, and the one for fake devices if wanted; its first refresh has run.
  void start(bool enable_fake = false) {
    {
      // The gate stops the first refresh in is_initialised() until the listener is added;
      // otherwise it could end unheard and wait_for(1) would time out. The block frees the gate
      // before the wait, or the refresh could not finish.
      std::lock_guard hold(manager_->gate);
      layer_ = std::make_unique<DeviceLayer>(std::initializer_list<std::shared_ptr<CaptureDeviceManager>>{manager_},
                                             false, false, enable_fake, false);
      layer_->AddListener(&listener_);
    }
    listener_.wait_for(1);
  }
  void refresh() {
    // Read before the call, or a quick refresh could already be in the count. A refresh still
    // queued from plug() can satisfy the wait too.
    const int before = listener_.updates();
    layer_->OnDeviceChange();
    listener_.wait_for(before + 1);
  }

  std::shared_ptr<StubManager> manager_ = std::make_shared<StubManager>();
  CountingListener listener_;
  // Declared last and so destroyed first, while the listener and the manager it uses still exist.
  std::unique_ptr<DeviceLayer> layer_;
};

TEST_F(DeviceLayerTest, ADeviceThatFailsHidesNoOther) {
  const auto broken = std::make_shared<StubUvcDevice>("broken");
  const auto good = std::make_shared<StubUvcDevice>("good");
  broken->on_open = [] { throw 5; };
  manager_->plug(1, broken);
  manager_->plug(2, std::make_shared<RefusingDevice>());
  manager_->plug(3, good);
  start();
  // The refused device 2 keeps its id but gives no device, while the throwing device 1 loses even
  // its id.
  EXPECT_THAT(layer_->GetDeviceIds(), ElementsAre(2, 3));
  EXPECT_FALSE(layer_->GetDevice(1));
  EXPECT_FALSE(layer_->GetDevice(2));
  EXPECT_EQ(layer_->GetDevice(3), good);

  broken->on_open = nullptr;
  refresh();
  EXPECT_EQ(layer_->GetDevice(1), broken);
  const int opened = good->open_calls;
  refresh();
  EXPECT_EQ(good->open_calls, opened) << "opened although nothing had changed";
}

TEST_F(DeviceLayerTest, NoticesADeviceThatCameBackWithItsOldId) {
  manager_->plug(1, std::make_shared<StubUvcDevice>());
  start();
  const auto restarted = std::make_shared<StubUvcDevice>();
  // The set of ids stays {1}, so comparing ids alone would miss the change.
  manager_->plug(1, restarted);
  listener_.wait_for(2);
  EXPECT_EQ(layer_->GetDevice(1), restarted);
  EXPECT_TRUE(restarted->is_open());
  EXPECT_TRUE(layer_->RebootDevice(1));
  EXPECT_FALSE(layer_->RebootDevice(2));
}

TEST_F(DeviceLayerTest, AnswersWhileFirmwareIsFlashed) {
  const auto good = std::make_shared<StubUvcDevice>();
  manager_->plug(1, good);
  start();

  const auto old = std::make_shared<StubUvcDevice>("old", "0.1.0");
  std::vector<uint32_t> seen;
  // Runs in the middle of the refresh, before the new camera is listed, so seen holds just 1.
  old->on_flash = [&] { seen = layer_->GetDeviceIds(); };  // waits for ever if the refresh held the lock
  manager_->plug(2, old);
  listener_.wait_for(2);
  EXPECT_THAT(seen, ElementsAre(1));
  EXPECT_THAT(layer_->GetDeviceIds(), ElementsAre(1));
  EXPECT_FALSE(manager_->get_device(2));
}

TEST_F(DeviceLayerTest, FailsWhenNoManagerWorks) {
  manager_->works = false;
  manager_->plug(1, std::make_shared<StubUvcDevice>());
  EXPECT_THROW(start(), std::runtime_error);
  // The constructor threw, so a callback left behind would point to a layer that does not exist.
  EXPECT_FALSE(manager_->on_device_change);
}

TEST_F(DeviceLayerTest, FinishesQueuedRefreshesAndSurvivesLateCalls) {
  start();
  const int before = listener_.updates();
  for (int i = 0; i < 20; ++i) layer_->OnDeviceChange();
  // This copy outlives the layer, so the callback has to cope with the layer being gone.
  const auto late = manager_->on_device_change;
  layer_.reset();
  // Refreshes are neither merged nor dropped: reset() returns after all 20 have been reported.
  EXPECT_EQ(listener_.updates(), before + 20);
  late();  // from a device that somebody still holds
}

TEST_F(DeviceLayerTest, MakesFakeDevicesUnlessTheyAreSwitchedOff) {
  DeviceLayer layer({}, true, true, true, true);
  ASSERT_TRUE(layer.GetFakeDeviceManager());
  EXPECT_EQ(layer.NextDeviceId(), 1u);
  EXPECT_THROW(layer.GetFakeDeviceManager()->create_capture_device(MakeDefaultFakeDevice()), fake::DeviceException);
  // The failed creation has used up id 2.
  EXPECT_EQ(layer.NextDeviceId(), 3u);

  setenv("ZELL_NO_FAKE_CAPTURE", "", 1);
  EXPECT_FALSE(DeviceLayer({}, true, true, true, true).GetFakeDeviceManager());
  unsetenv("ZELL_NO_FAKE_CAPTURE");

  const auto config = [](const char* text) {
    JsonValue json;
    JsonValue::Parse(text, json);
    return DeviceLayer::ReadConfig(json);
  };
  EXPECT_FALSE(config(R"({"allowFake":"false"})").allowFake);
  EXPECT_TRUE(config(R"({"allowFake":"false"})").allowUVC);
  EXPECT_TRUE(config("[0]").allowFake);
}

// For the thread sanitizer: everything that may happen at once does.
TEST_F(DeviceLayerTest, DevicesComeAndGoUnderUse) {
  using namespace std::string_literals;
  write("take.bin", "\0\0\x08\x03\0\0\0\x02\0\0\0\x02\0\0\0\x02"s + "abcdefgh");  // two images of 2x2 pixels
  write("take.json", R"({"name":"flat","format":"zell","data":[1,40]})");
  FakeDeviceDescription description;
  description.video = "take.bin";
  description.calibration = "take.json";
  description.device_transform_configurable = true;
  start(true);
  std::atomic<bool> done = false;
  std::vector<std::jthread> threads;
  const auto repeat = [&](auto work) {
    threads.emplace_back([&done, work] {
      while (!done) work();
    });
  };
  repeat([&] {
    // The listener dies at the end of each round, so no notification may reach it once
    // RemoveListener() has returned.
    CountingListener passing;
    layer_->AddListener(&passing);
    layer_->RemoveListener(&passing);
  });
  repeat([&] {
    for (const auto& [id, device] : layer_->GetDevices()) device->read();
  });
  repeat([&] {
    for (const uint32_t id : layer_->GetDeviceIds()) {
      const auto device = layer_->GetDevice(id);
      if (!device) continue;
      device->set_device_transform(Matrix4f::Constant(static_cast<float>(id)));
      device->get_device_transform();
      device->set_fps(30);
      device->applySelectionAttributes(device->getSelectionAttributes());
    }
  });
  repeat([&] {
    for (const auto& [id, device] : layer_->GetDevices()) device->close();
  });
  const auto fakes = layer_->GetFakeDeviceManager();
  for (uint32_t turn = 0; turn < 40; ++turn) {
    const uint32_t fake = fakes->create_capture_device(description);
    const uint32_t real = 1000 + turn % 3;
    manager_->plug(real, std::make_shared<StubUvcDevice>());
    refresh();
    // Of 40 fakes the 20 from odd turns go and 20 stay, which the last loop counts on. Every
    // fourth turn leaves its camera plugged, so a later one puts a new device under a taken id:
    // turn 0 leaves 1000, turn 3 replaces it.
    if (turn % 2) fakes->remove_device(fake);
    if (turn % 4) manager_->unplug(real);
  }
  // Set before clear(), which joins the threads and would otherwise wait for ever.
  done = true;
  threads.clear();
  while (layer_->GetDevices().size() != manager_->get_device_ids().size() + 20) refresh();
}

}  // namespace
}  // namespace zell
