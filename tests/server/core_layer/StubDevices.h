// What the core layer works with, as a test wants it: cameras to plug in and out, and runners among stubs.
#pragma once

#include <map>
#include <utility>

#include "cameras/device_layer/IDeviceLayer.h"
#include "foundation/threads/Mutex.h"
#include "server/core_layer/CoreLayer.h"
#include "tests/StubRegistry.h"
#include "tests/tracking/runner/ScriptedDevice.h"
#include "tests/tracking/runner/StubTracking.h"

// Tests plug from their own threads while the layer reads from others, so the devices and the
// listener each have a mutex.
class StubDevices : public zell::IDeviceLayer {
 public:
  // An id that is already there gets a new object, and the old one is not closed. Tests use this
  // for a device that came back.
  std::shared_ptr<ScriptedDevice> plug(uint32_t id) {
    const auto device = std::make_shared<ScriptedDevice>();
    {
      const zell::MutexLock lock(mutex_);
      devices_[id] = device;
    }
    // The device lock is released by now, because a listener that asks for the devices takes it
    // again on this thread.
    notify();
    return device;
  }
  void unplug(uint32_t id) {
    {
      const zell::MutexLock lock(mutex_);
      // Others may still hold the device, so erasing it alone would not end it. An unknown id
      // throws here.
      devices_.at(id)->close();
      devices_.erase(id);
    }
    notify();
  }

  // The ids ascend, as the map is sorted; tests rely on the last one being the highest.
  std::vector<uint32_t> GetDeviceIds() const override {
    const zell::MutexLock lock(mutex_);
    std::vector<uint32_t> ids;
    for (const auto& [id, device] : devices_) ids.push_back(id);
    return ids;
  }
  std::shared_ptr<zell::CaptureDevice> GetDevice(uint32_t id) const override {
    const zell::MutexLock lock(mutex_);
    const auto found = devices_.find(id);
    return found == devices_.end() ? nullptr : found->second;
  }
  std::unordered_map<uint32_t, std::shared_ptr<zell::CaptureDevice>> GetDevices() const override {
    const zell::MutexLock lock(mutex_);
    return {devices_.begin(), devices_.end()};
  }
  uint32_t NextDeviceId() override { return next_id_++; }
  void AddListener(zell::DeviceUpdateListener* listener) override {
    const zell::MutexLock lock(listener_mutex_);
    listener_ = listener;
  }
  // Waits for a notification that is under way, so the listener is not called after this returns.
  void RemoveListener(zell::DeviceUpdateListener*) override {
    const zell::MutexLock lock(listener_mutex_);
    listener_ = nullptr;
  }
  bool RebootDevice(uint32_t) override { return false; }

 private:
  void notify() {
    const zell::MutexLock lock(listener_mutex_);
    if (listener_) listener_->DevicesUpdated();
  }

  std::atomic<uint32_t> next_id_ = 100;
  zell::Mutex listener_mutex_;  // held while the listener runs, as in the real layer
  zell::DeviceUpdateListener* listener_ = nullptr;
  mutable zell::Mutex mutex_;
  std::map<uint32_t, std::shared_ptr<ScriptedDevice>> devices_;
};

// Real runners that share the creator.
inline zell::CoreLayer::RunnerFactory RunnersWith(std::shared_ptr<StubCreator> creator) {
  // The creator is copied into each call and not moved, so that the factory can make several
  // runners.
  return [creator = std::move(creator)](auto&&... arguments) {
    return std::make_unique<zell::TrackingRunner>(std::forward<decltype(arguments)>(arguments)..., creator);
  };
}
