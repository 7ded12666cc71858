#include "cameras/capture/uvc/DeviceManager.h"

#include <algorithm>
#include <exception>
#include <utility>

#include "foundation/config/ResourceManager.h"
#include "foundation/log/Logger.h"

namespace zell::uvc {
namespace {

std::vector<CaptureDeviceCharacteristics> known_kinds() {
  std::vector<CaptureDeviceCharacteristics> kinds;
  for (int32_t kind = 0; kind < 5; ++kind) kinds.push_back(CaptureDeviceCharacteristics::GetDefault(kind));
  try {
    kinds.push_back(CaptureDeviceCharacteristics::CreateFromFile("default_device.json", ResourceLocation::User));
  } catch (const std::exception& error) {
    ZELL_LOG(console, error, "Ignoring default_device.json: {}", error.what());
  }
  return kinds;
}

}  // namespace

DeviceManager::DeviceManager(std::shared_ptr<DeviceIDSource> id_source, MakeBackend make_backend)
    : id_source_(std::move(id_source)), make_backend_(std::move(make_backend)), kinds_(known_kinds()) {}

DeviceManager::~DeviceManager() {
  shutdown();
}

bool DeviceManager::initialise() {
  if (is_initialised()) return true;
  backend_ = make_backend_();
  if (!backend_) {
    ZELL_LOG(console, error, "UVC backend unavailable.");
    return false;
  }
  {
    const MutexLock lock(mutex_);
    initialised_ = cameras_changed_ = true;
  }
  backend_->set_change_callback([this] {
    const MutexLock lock(mutex_);
    cameras_changed_ = true;
    wake_.notify_one();
  });
  thread_ = std::jthread([this](std::stop_token stop) { watch_cameras(stop); });
  return true;
}

void DeviceManager::shutdown() {
  if (!backend_) return;
  backend_->set_change_callback(nullptr);
  thread_ = {};  // stops and joins
  std::map<uint32_t, Attached> devices;
  {
    const MutexLock lock(mutex_);
    initialised_ = false;
    devices = devices_;
  }
  for (auto& [id, attached] : devices) attached.device->clear_on_device_change_callback();
}

bool DeviceManager::is_initialised() const {
  const MutexLock lock(mutex_);
  return initialised_;
}

std::vector<uint32_t> DeviceManager::get_device_ids() {
  const MutexLock lock(mutex_);
  std::vector<uint32_t> ids;
  for (const auto& [id, attached] : devices_) ids.push_back(id);
  return ids;
}

std::shared_ptr<zell::CaptureDevice> DeviceManager::get_device(uint32_t id) {
  const MutexLock lock(mutex_);
  const auto found = devices_.find(id);
  return found == devices_.end() ? nullptr : found->second.device;
}

void DeviceManager::remove_device(uint32_t id) {
  std::shared_ptr<CaptureDevice> last_reference;  // a device may take long to close
  const MutexLock lock(mutex_);
  const auto found = devices_.find(id);
  if (found == devices_.end()) return;
  last_reference = std::move(found->second.device);
  dropped_.push_back(found->second.camera);
  devices_.erase(found);
}

bool DeviceManager::reboot_device(uint32_t id) {
  const auto device = std::dynamic_pointer_cast<CaptureDevice>(get_device(id));
  if (!device) return false;
  const std::string serial_number = device->get_serial_number();
  device->reboot();
  {
    const MutexLock lock(mutex_);
    rebooting_[serial_number] = id;
    if (const auto found = devices_.find(id); found != devices_.end()) {
      dropped_.push_back(found->second.camera);
      devices_.erase(found);
    }
  }
  if (on_device_change) on_device_change();
  return true;
}

void DeviceManager::watch_cameras(std::stop_token stop) {
  MutexLock lock(mutex_);
  while (wake_.wait(lock, stop, [this]() ZELL_REQUIRES(mutex_) { return cameras_changed_; }) &&
         !stop.stop_requested()) {
    cameras_changed_ = false;
    lock.unlock();
    try {
      update_devices();
    } catch (const std::exception& error) {
      ZELL_LOG(console, error, "Looking for cameras failed: {}", error.what());
    }
    lock.lock();
  }
}

void DeviceManager::update_devices() {
  const auto attached = backend_->enumerate();
  bool changed = forget_vanished(attached);
  for (const auto& camera : attached) {
    try {
      if (add_device(camera)) changed = true;
    } catch (const std::exception& error) {
      ZELL_LOG(console, error, "Camera {} cannot be used: {}", camera.path, error.what());
    }
  }
  if (changed && on_device_change) on_device_change();
}

bool DeviceManager::forget_vanished(const std::vector<camuvc::Camera>& attached) {
  std::vector<std::shared_ptr<CaptureDevice>> vanished;  // released after the lock
  const MutexLock lock(mutex_);
  const auto is_attached = [&](const auto& camera) {
    return std::find(attached.begin(), attached.end(), camera) != attached.end();
  };
  std::erase_if(dropped_, [&](const auto& camera) { return !is_attached(camera); });
  std::erase_if(devices_, [&](auto& entry) {
    if (is_attached(entry.second.camera)) return false;
    vanished.push_back(std::move(entry.second.device));
    return true;
  });
  return !vanished.empty();
}

// False for a camera that is known already or of no known kind.
bool DeviceManager::add_device(const camuvc::Camera& camera) {
  const CaptureDeviceCharacteristics* kind = find_kind(camera);
  if (!kind) return false;
  {
    const MutexLock lock(mutex_);
    if (std::find(dropped_.begin(), dropped_.end(), camera) != dropped_.end()) return false;
    for (const auto& [id, attached] : devices_)
      if (attached.camera == camera) return false;
  }
  const auto device = backend_->make_device(camera, *kind);
  if (!device) return false;
  const std::string serial_number = backend_->serial_number(camera);
  device->set_on_device_change_callback(on_device_change);

  const MutexLock lock(mutex_);
  const auto rebooted = rebooting_.extract(serial_number);
  const uint32_t id = rebooted ? rebooted.mapped() : id_source_->Next();
  devices_[id] = {camera, device};
  return true;
}

const CaptureDeviceCharacteristics* DeviceManager::find_kind(const camuvc::Camera& camera) const {
  for (const auto& kind : kinds_) {
    const bool has_ids = kind.vendor_id != 0 || kind.product_id != 0;
    if (has_ids && kind.vendor_id == camera.vendor_id && kind.product_id == camera.product_id) return &kind;
  }
  return nullptr;
}

}  // namespace zell::uvc
