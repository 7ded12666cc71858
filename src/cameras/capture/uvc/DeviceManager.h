// Finds the real USB cameras.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <thread>
#include <vector>

#include "cameras/capture/CaptureDevice.h"
#include "cameras/capture/DeviceIDSource.h"
#include "cameras/capture/uvc/Backend.h"
#include "foundation/threads/Mutex.h"

namespace zell::uvc {

// Owns the back end and one device for every attached camera of a known kind. A thread of its own looks for cameras
// at the start and whenever the back end reports a change.
class DeviceManager : public CaptureDeviceManager {
 public:
  using MakeBackend = std::function<std::unique_ptr<camuvc::Backend>()>;

  explicit DeviceManager(std::shared_ptr<DeviceIDSource> id_source, MakeBackend make_backend = camuvc::create_backend);
  ~DeviceManager() override;

  bool initialise() override;  // false when there is no back end
  void shutdown() override;
  bool is_initialised() const override;
  std::vector<uint32_t> get_device_ids() override;
  std::shared_ptr<zell::CaptureDevice> get_device(uint32_t id) override;
  void remove_device(uint32_t id) override;
  bool reboot_device(uint32_t id) override;

 private:
  struct Attached {
    camuvc::Camera camera;
    std::shared_ptr<CaptureDevice> device;
  };

  void watch_cameras(std::stop_token stop);
  void update_devices();
  bool forget_vanished(const std::vector<camuvc::Camera>& attached);
  bool add_device(const camuvc::Camera& camera);
  const CaptureDeviceCharacteristics* find_kind(const camuvc::Camera& camera) const;

  const std::shared_ptr<DeviceIDSource> id_source_;
  const MakeBackend make_backend_;
  const std::vector<CaptureDeviceCharacteristics> kinds_;
  std::unique_ptr<camuvc::Backend> backend_;  // set before the thread starts, gone after it ended

  mutable Mutex mutex_;  // never held while calling out
  Condition wake_;
  bool initialised_ ZELL_GUARDED_BY(mutex_) = false;
  bool cameras_changed_ ZELL_GUARDED_BY(mutex_) = false;
  std::map<uint32_t, Attached> devices_ ZELL_GUARDED_BY(mutex_);
  std::vector<camuvc::Camera> dropped_
      ZELL_GUARDED_BY(mutex_);  // removed, but not unplugged yet: not to be touched again
  std::map<std::string, uint32_t> rebooting_
      ZELL_GUARDED_BY(mutex_);  // serial number to the id that the device gets back

  std::jthread thread_;
};

}  // namespace zell::uvc
