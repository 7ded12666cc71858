// Real cameras are found, matched, updated and given back their ids.
#include <condition_variable>

#include "cameras/capture/uvc/DeviceManager.h"
#include "cameras/capture/uvc/FirmwareOutOfDate.h"
#include "data/ProductIds.h"
#include "tests/cameras/StubUvcDevice.h"
#include "tests/cameras/UserDirectory.h"

namespace zell::uvc {
namespace {

// What is plugged in, shared with the back end that the manager owns.
struct Bus {
  std::mutex mutex;
  std::vector<camuvc::Camera> cameras;  // the path is the serial number; '@' and a socket may follow
  std::function<void()> on_change;
  std::string broken;  // path of a camera that cannot be made

  // The callback runs with the mutex held. It must not enumerate on this thread, which would lock
  // the same mutex again, so the manager has to do its scan elsewhere.
  void plug(std::vector<camuvc::Camera> now) {
    std::lock_guard lock(mutex);
    cameras = std::move(now);
    if (on_change) on_change();
  }
};

// Without an '@', find returns npos and substr keeps the whole path. "module" and "module@2"
// therefore share a serial number and pass for one camera at two sockets.
std::string serial_number_of(const camuvc::Camera& camera) { return camera.path.substr(0, camera.path.find('@')); }

class BusBackend : public camuvc::Backend {
 public:
  explicit BusBackend(Bus& bus) : bus_(bus) {}
  std::vector<camuvc::Camera> enumerate() override {
    std::lock_guard lock(bus_.mutex);
    return bus_.cameras;
  }
  // Shares the mutex with plug(), so once this returns the earlier callback is neither running nor
  // called again.
  void set_change_callback(std::function<void()> callback) override {
    std::lock_guard lock(bus_.mutex);
    bus_.on_change = std::move(callback);
  }
  std::string serial_number(const camuvc::Camera& camera) override { return serial_number_of(camera); }
  std::shared_ptr<CaptureDevice> make_device(const camuvc::Camera& camera,
                                             const CaptureDeviceCharacteristics&) override {
    std::lock_guard lock(bus_.mutex);
    // Stands for a camera that is listed but cannot be opened up as a device, which must not keep
    // the manager from using the others.
    if (camera.path == bus_.broken) throw std::runtime_error("broken");
    return std::make_shared<StubUvcDevice>(serial_number_of(camera));
  }

 private:
  Bus& bus_;
};

class UvcDevices : public UserDirectoryTest {
 protected:
  void start() {
    // Set before initialise(), so that the changes of the first scan are counted as well.
    manager_->on_device_change = [this] {
      std::lock_guard lock(mutex_);
      ++changes_;
      changed_.notify_all();
    };
    ASSERT_TRUE(manager_->initialise());
  }
  // Changes are counted from the start of the test, so the argument is a running total. The long
  // limit keeps a lost notification from hanging the test.
  void wait_for_changes(int count) {
    std::unique_lock lock(mutex_);
    ASSERT_TRUE(changed_.wait_for(lock, std::chrono::seconds(30), [&] { return changes_ >= count; }));
  }

  using Ids = std::vector<uint32_t>;
  const camuvc::Camera module_{kMakerVendorId, kVro350ProductId, "module"};
  const camuvc::Camera controller_{kFirstModelVendorId, kQtcProductId, "controller"};
  const camuvc::Camera stranger_{1, 2, "stranger"};
  const camuvc::Camera no_ids_{0, 0, "no ids"};

  // Declared before the manager, like the mutex and the counter, because members are destroyed in
  // reverse order and the manager's callbacks use them until it is gone.
  Bus bus_;
  std::mutex mutex_;
  std::condition_variable changed_;
  int changes_ = 0;
  std::shared_ptr<DeviceManager> manager_ = std::make_shared<DeviceManager>(
      std::make_shared<DeviceIDSource>(), [this] { return std::make_unique<BusBackend>(bus_); });
};

TEST_F(UvcDevices, ComeAndGoWithTheCamerasOfAKnownKind) {
  bus_.broken = "controller";
  // Plugged in before the manager exists on the bus, so no callback runs and the scan at the start
  // has to find the cameras.
  bus_.plug({stranger_, no_ids_, controller_, module_});
  start();
  wait_for_changes(1);
  // The unknown camera, the one without ids and the broken one do not use up an id.
  EXPECT_EQ(manager_->get_device_ids(), Ids({1}));
  EXPECT_EQ(manager_->get_device(1)->get_serial_number(), "module");

  // The controller was listed before but could not be made, so this scan has to try it again.
  bus_.broken = "";
  bus_.plug({module_, controller_});
  wait_for_changes(2);
  EXPECT_EQ(manager_->get_device_ids(), Ids({1, 2}));
  bus_.plug({controller_});
  wait_for_changes(3);
  // The remaining camera keeps id 2; ids do not move up when an earlier one becomes free.
  EXPECT_EQ(manager_->get_device_ids(), Ids({2}));
  EXPECT_FALSE(manager_->get_device(1));

  manager_->remove_device(2);
  EXPECT_EQ(manager_->get_device_ids(), Ids());
  manager_->shutdown();
  EXPECT_FALSE(manager_->is_initialised());
  // Neither remove_device nor shutdown announces a change, so the total is still that of the last
  // plug.
  EXPECT_EQ(changes_, 3);
}

TEST_F(UvcDevices, KeepTheirIdsAcrossAReboot) {
  bus_.plug({module_, controller_});
  start();
  wait_for_changes(1);
  // Holding the old object keeps it alive after the manager drops it, so its counter can be read
  // and it can be told from its successor.
  const auto module = std::dynamic_pointer_cast<StubUvcDevice>(manager_->get_device(1));
  EXPECT_FALSE(manager_->reboot_device(5));
  EXPECT_TRUE(manager_->reboot_device(1));
  EXPECT_EQ(module->reboot_calls, 1);
  // Read without waiting: the change is announced before reboot_device returns, and the camera is
  // off the list although the bus still shows it.
  EXPECT_EQ(changes_, 2);
  EXPECT_EQ(manager_->get_device_ids(), Ids({2}));

  // The camera comes back at another socket. Its serial number gives it id 1 again, but the device
  // object is a new one.
  bus_.plug({controller_, {module_.vendor_id, module_.product_id, "module@2"}});
  wait_for_changes(3);
  EXPECT_EQ(manager_->get_device_ids(), Ids({1, 2}));
  EXPECT_NE(manager_->get_device(1), module);
}

TEST_F(UvcDevices, NeedABackEnd) {
  // A factory may come back with nothing, and the manager then reports failure instead of using a
  // null back end.
  DeviceManager none(std::make_shared<DeviceIDSource>(), [] { return nullptr; });
  EXPECT_FALSE(none.initialise());
  write("default_device.json", "[]");
  EXPECT_TRUE(DeviceManager(std::make_shared<DeviceIDSource>()).initialise());
}

TEST_F(UvcDevices, TellWhenTheirFirmwareIsOld) {
  StubUvcDevice device("S1", "1.9.0");
  // Versions are compared number by number: 9 is less than 10, whereas a comparison as text would
  // take 1.9.0 for the newer one.
  device.required_firmware = "1.10.0";
  // The device has not been opened yet, and an update is refused until it is.
  EXPECT_THROW(device.update_firmware(), std::runtime_error);
  try {
    device.open();
    FAIL();
  } catch (const firmware_out_of_date& versions) {
    EXPECT_EQ(versions.current(), "1.9.0");
    EXPECT_EQ(versions.required(), "1.10.0");
  }
  // Old firmware makes open() throw but leaves the device open, which the update below relies on.
  EXPECT_TRUE(device.is_open());

  // std::out_of_range is not a runtime_error, so the catch below matches only if update_firmware
  // turns it into one and keeps its text.
  device.on_flash = [] { throw std::out_of_range("no package"); };
  try {
    device.update_firmware();
    FAIL();
  } catch (const std::runtime_error& error) {
    EXPECT_STREQ(error.what(), "no package");
  }

  // Being set is enough, even to an empty value. The variable belongs to the whole process and is
  // removed again so that later tests see the check.
  setenv("LIBVESK_DISABLE_FIRMWARE_UPDATE", "", 1);
  EXPECT_TRUE(device.open());
  unsetenv("LIBVESK_DISABLE_FIRMWARE_UPDATE");
}

TEST_F(UvcDevices, RememberTheirTransformAndTellOfIt) {
  StubUvcDevice device;
  int changes = 0;
  device.set_on_device_change_callback([&] { ++changes; });
  const Matrix4f transform = Matrix4f::Constant(0.5f);
  EXPECT_TRUE(device.set_device_transform(transform));
  // A new stub has the same default serial number, so it finds what the first one stored.
  EXPECT_EQ(StubUvcDevice().get_device_transform(), transform);
  EXPECT_TRUE(device.unset_device_transform());
  EXPECT_EQ(device.get_device_transform(), Matrix4f::Identity());
  EXPECT_FALSE(device.has_custom_device_transform());
  EXPECT_EQ(changes, 2);
}

}  // namespace
}  // namespace zell::uvc
