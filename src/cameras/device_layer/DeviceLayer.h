// The server's one set of cameras, real and fake.
#pragma once

#include <asio/executor_work_guard.hpp>
#include <asio/io_context.hpp>
#include <functional>
#include <initializer_list>
#include <list>
#include <memory>
#include <thread>
#include <vector>

#include "cameras/capture/DeviceIDSource.h"
#include "cameras/capture/fake/DeviceManager.h"
#include "cameras/device_layer/IDeviceLayer.h"
#include "cameras/device_layer/UvcAdmission.h"
#include "foundation/json/JsonValue.h"
#include "foundation/serialization/Descriptor.h"
#include "foundation/threads/Mutex.h"

namespace zell {

// Owns the device managers. Every change that a manager or a device reports becomes one refresh on the layer's own
// thread: it opens what is new, publishes the new set and calls the listeners.
class DeviceLayer : public IDeviceLayer {
 public:
  // What "CaptureDeviceConfig.json" beside the program switches off.
  struct Config {
    bool allowUVC = true;
    bool allowQVR = true;  // read, but there are no such devices
    bool allowFake = true;

    static const descriptor& GetDescriptor();
  };
  // Everything that the file does not mention is allowed; so is everything when it holds no JSON object.
  static Config ReadConfig(const JsonValue& json);

  // The given managers come first, then the built-in ones for real and for fake cameras. The two unnamed flags have
  // no effect. Throws when no manager works.
  DeviceLayer(std::initializer_list<std::shared_ptr<CaptureDeviceManager>> managers, bool enable_uvc, bool,
              bool enable_fake, bool);
  ~DeviceLayer() override;  // refreshes that are queued already still run, listener calls included
  DeviceLayer(const DeviceLayer&) = delete;
  DeviceLayer& operator=(const DeviceLayer&) = delete;

  std::vector<uint32_t> GetDeviceIds() const override;
  std::shared_ptr<CaptureDevice> GetDevice(uint32_t id) const override;
  std::unordered_map<uint32_t, std::shared_ptr<CaptureDevice>> GetDevices() const override;
  uint32_t NextDeviceId() override { return id_source_->Next(); }
  void AddListener(DeviceUpdateListener* listener) override;
  void RemoveListener(DeviceUpdateListener* listener) override;
  bool RebootDevice(uint32_t id) override;

  // Empty when fake devices are switched off.
  std::shared_ptr<fake::DeviceManager> GetFakeDeviceManager() const { return fake_manager_; }

  void OnDeviceChange() { on_device_change_(); }  // queues a refresh

 private:
  using DeviceMap = std::unordered_map<uint32_t, std::shared_ptr<CaptureDevice>>;

  void watch(const std::shared_ptr<CaptureDeviceManager>& manager);
  bool InitialiseManagers();
  void shut_down();

  static void post_refresh(asio::io_context& context, DeviceLayer* layer);  // does not touch the layer itself
  void refresh();
  void PopulateCache();
  bool is_current(const std::vector<uint32_t>& ids) const;
  bool admit(uint32_t id, const std::shared_ptr<CaptureDevice>& device, DeviceMap& admitted);
  void NotifyListeners();

  std::vector<uint32_t> CollectDeviceIds() const;
  std::shared_ptr<CaptureDevice> FindDevice(uint32_t id) const;
  void RemoveDeviceFromManagers(uint32_t id);

  const std::shared_ptr<DeviceIDSource> id_source_ = std::make_shared<DeviceIDSource>();
  std::vector<std::shared_ptr<CaptureDeviceManager>> managers_;  // unchanged after construction
  std::shared_ptr<fake::DeviceManager> fake_manager_;
  UvcAdmission uvc_admission_;  // of the worker alone

  Mutex listener_mutex_;  // held while listeners run; never together with device_mutex_
  std::list<DeviceUpdateListener*> listeners_ ZELL_GUARDED_BY(listener_mutex_);

  mutable Mutex device_mutex_;  // held only to copy or replace them
  std::vector<uint32_t> device_ids_ ZELL_GUARDED_BY(device_mutex_);
  DeviceMap devices_ ZELL_GUARDED_BY(device_mutex_);  // the admitted devices; each has its id in device_ids_

  // Devices may outlive the layer, and with them their copies of on_device_change_. It shares the context, so that a
  // late call posts a task that nobody runs.
  const std::shared_ptr<asio::io_context> context_ = std::make_shared<asio::io_context>();
  const std::function<void()> on_device_change_;
  asio::executor_work_guard<asio::io_context::executor_type> work_guard_;
  std::jthread worker_;
};

}  // namespace zell
