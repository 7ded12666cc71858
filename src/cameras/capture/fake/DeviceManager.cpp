#include "cameras/capture/fake/DeviceManager.h"

#include "cameras/capture/fake/CaptureDevice.h"
#include "foundation/log/Logger.h"

namespace zell::fake {

DeviceManager::DeviceManager(std::shared_ptr<DeviceIDSource> id_source)
    : id_source_(id_source ? std::move(id_source) : std::make_shared<DeviceIDSource>()) {}

uint32_t DeviceManager::create_capture_device(const FakeDeviceDescription& description) {
  const uint32_t id = id_source_->Next();
  std::shared_ptr<CaptureDevice> device;
  try {
    device = std::make_shared<CaptureDevice>(id, description);
  } catch (const std::exception& error) {
    ZELL_LOG(console, error, "Failed to load fake device due to: {}", error.what());
    throw DeviceException(error.what());
  }
  if (on_device_change) device->set_on_device_change_callback(on_device_change);
  {
    const MutexLock lock(mutex_);
    devices_[id] = device;
  }
  if (on_device_change) on_device_change();
  ZELL_LOG(console, info, "Fake device added");
  return id;
}

bool DeviceManager::initialise() {
  const MutexLock lock(mutex_);
  initialised_ = true;
  return true;
}

bool DeviceManager::is_initialised() const {
  const MutexLock lock(mutex_);
  return initialised_;
}

std::vector<uint32_t> DeviceManager::get_device_ids() {
  const MutexLock lock(mutex_);
  std::vector<uint32_t> ids;
  if (initialised_)
    for (const auto& [id, device] : devices_) ids.push_back(id);
  return ids;
}

std::shared_ptr<zell::CaptureDevice> DeviceManager::get_device(uint32_t id) {
  const MutexLock lock(mutex_);
  const auto found = devices_.find(id);
  return initialised_ && found != devices_.end() ? found->second : nullptr;
}

void DeviceManager::remove_device(uint32_t id) {
  std::shared_ptr<CaptureDevice> device;  // a recording takes a while to free: not under the lock
  {
    const MutexLock lock(mutex_);
    const auto found = devices_.find(id);
    if (found == devices_.end()) return;
    device = std::move(found->second);
    devices_.erase(found);
  }
  if (on_device_change) on_device_change();
}

}  // namespace zell::fake
