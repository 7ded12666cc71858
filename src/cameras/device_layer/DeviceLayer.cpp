#include "cameras/device_layer/DeviceLayer.h"

#include <algorithm>
#include <asio/post.hpp>
#include <cstdlib>
#include <exception>
#include <stdexcept>

#include "cameras/capture/uvc/DeviceManager.h"
#include "cameras/device_layer/DeviceInformation.h"
#include "foundation/config/ResourceManager.h"
#include "foundation/log/Logger.h"
#include "foundation/serialization/DescribeRecord.h"

namespace zell {
namespace {

JsonValue read_config_file() {
  const std::string file = "CaptureDeviceConfig.json";
  JsonValue json;
  if (GetResourceManager()->Exists(file, ResourceLocation::System))
    JsonValue::Read(*GetResourceManager()->Load(file, ResourceLocation::System), json);
  return json;
}

}  // namespace

DeviceLayer::DeviceLayer(std::initializer_list<std::shared_ptr<CaptureDeviceManager>> managers, bool enable_uvc, bool,
                         bool enable_fake, bool)
    : managers_(managers),
      uvc_admission_([this](uint32_t id) { RemoveDeviceFromManagers(id); }),
      on_device_change_([this, context = context_] { post_refresh(*context, this); }),
      work_guard_(asio::make_work_guard(*context_)) {
  const Config config = ReadConfig(read_config_file());
  if (enable_uvc && config.allowUVC) managers_.push_back(std::make_shared<uvc::DeviceManager>(id_source_));
  if (enable_fake && config.allowFake && !std::getenv("ZELL_NO_FAKE_CAPTURE")) {
    fake_manager_ = std::make_shared<fake::DeviceManager>(id_source_);
    managers_.push_back(fake_manager_);
  }
  try {
    for (const auto& manager : managers_) watch(manager);
    if (!InitialiseManagers()) {
      ZELL_LOG(console, error, "Critial: DeviceLayer initialisation failed");
      throw std::runtime_error("DeviceLayer initialisation failed!");
    }
    OnDeviceChange();
    worker_ = std::jthread([context = context_] { context->run(); });
  } catch (...) {
    shut_down();  // a manager may have started a thread that calls back
    throw;
  }
}

const descriptor& DeviceLayer::Config::GetDescriptor() {
  static const descriptor fields{field(&Config::allowUVC, 0, "allowUVC"), field(&Config::allowQVR, 0, "allowQVR"),
                                 field(&Config::allowFake, 0, "allowFake")};
  return fields;
}

DeviceLayer::Config DeviceLayer::ReadConfig(const JsonValue& json) {
  const auto allowed = [&json](const char* key) {
    const JsonValue* value = json.Find(key);
    return !value || value->AsBool();
  };
  return {allowed("allowUVC"), allowed("allowQVR"), allowed("allowFake")};
}

DeviceLayer::~DeviceLayer() {
  shut_down();
  work_guard_.reset();
  worker_.join();
}

std::vector<uint32_t> DeviceLayer::GetDeviceIds() const {
  const MutexLock lock(device_mutex_);
  return device_ids_;
}

std::shared_ptr<CaptureDevice> DeviceLayer::GetDevice(uint32_t id) const {
  const MutexLock lock(device_mutex_);
  const auto found = devices_.find(id);
  return found == devices_.end() ? nullptr : found->second;
}

std::unordered_map<uint32_t, std::shared_ptr<CaptureDevice>> DeviceLayer::GetDevices() const {
  const MutexLock lock(device_mutex_);
  return devices_;
}

void DeviceLayer::AddListener(DeviceUpdateListener* listener) {
  const MutexLock lock(listener_mutex_);
  listeners_.push_back(listener);
}

void DeviceLayer::RemoveListener(DeviceUpdateListener* listener) {
  const MutexLock lock(listener_mutex_);
  listeners_.remove(listener);
}

bool DeviceLayer::RebootDevice(uint32_t id) {
  for (const auto& manager : managers_) {
    if (!manager->is_initialised() || !manager->reboot_device(id)) continue;
    ZELL_LOG(console, info, "Ejecting device {}", id);
    return true;
  }
  return false;
}

// Devices that appear later get the callback from their manager.
void DeviceLayer::watch(const std::shared_ptr<CaptureDeviceManager>& manager) {
  manager->on_device_change = on_device_change_;
  for (const uint32_t id : manager->get_device_ids())
    if (const auto device = manager->get_device(id)) device->set_on_device_change_callback(on_device_change_);
}

bool DeviceLayer::InitialiseManagers() {
  bool any = false;
  for (const auto& manager : managers_)
    if (manager->initialise()) any = true;
  return any;
}

void DeviceLayer::shut_down() {
  for (const auto& manager : managers_) manager->shutdown();
  for (const auto& manager : managers_) {
    manager->on_device_change = nullptr;
    for (const uint32_t id : manager->get_device_ids())
      if (const auto device = manager->get_device(id)) device->clear_on_device_change_callback();
  }
}

void DeviceLayer::post_refresh(asio::io_context& context, DeviceLayer* layer) {
  ZELL_LOG(console, info, "On device change called");
  asio::post(context, [layer] { layer->refresh(); });
}

void DeviceLayer::refresh() {
  try {
    PopulateCache();
    NotifyListeners();
  } catch (const std::exception& error) {
    ZELL_LOG(console, error, "On device change failed: {}", error.what());
  } catch (...) {
    ZELL_LOG(console, error, "On device change failed: unknown exception");
  }
}

// Works on copies, since a firmware update takes minutes: readers see the earlier set until the new one is whole.
void DeviceLayer::PopulateCache() {
  const std::vector<uint32_t> present = CollectDeviceIds();
  if (is_current(present)) return;

  std::vector<uint32_t> ids;
  DeviceMap admitted;
  for (const uint32_t id : present) {
    const auto device = FindDevice(id);
    if (!device || admit(id, device, admitted)) ids.push_back(id);
  }

  const MutexLock lock(device_mutex_);
  device_ids_.swap(ids);
  devices_.swap(admitted);  // the old set goes after the lock
}

// A device that restarted between two refreshes keeps its id but is a new object.
bool DeviceLayer::is_current(const std::vector<uint32_t>& ids) const {
  if (ids != GetDeviceIds()) return false;
  const DeviceMap devices = GetDevices();
  return std::all_of(devices.begin(), devices.end(),
                     [this](const auto& entry) { return FindDevice(entry.first) == entry.second; });
}

// Opens the device, after a firmware update where it needs one. False when the id is to be dropped: the next refresh
// then tries the device again.
bool DeviceLayer::admit(uint32_t id, const std::shared_ptr<CaptureDevice>& device, DeviceMap& admitted) try {
  if (const auto camera = std::dynamic_pointer_cast<uvc::CaptureDevice>(device)) {
    if (!uvc_admission_.update_uvc_firmware(id, *camera)) return false;
  } else if (!device->is_open()) {
    ZELL_LOG(console, info, "Opening capture device with ID {}", id);
    if (!device->open()) {
      ZELL_LOG(console, warning, "Failed to open device.");
      return true;
    }
    log_device_information(*device);
  }
  admitted.emplace(id, device);
  return true;
} catch (const std::exception& error) {
  ZELL_LOG(console, error, "Failed to open capture device ID {}: {}", id, error.what());
  return false;
} catch (...) {
  ZELL_LOG(console, error, "Failed to open capture device ID {}: unknown exception", id);
  return false;
}

void DeviceLayer::NotifyListeners() {
  const MutexLock lock(listener_mutex_);
  for (DeviceUpdateListener* listener : listeners_) listener->DevicesUpdated();
}

std::vector<uint32_t> DeviceLayer::CollectDeviceIds() const {
  std::vector<uint32_t> ids;
  for (const auto& manager : managers_) {
    if (!manager->is_initialised()) continue;
    const auto more = manager->get_device_ids();
    ids.insert(ids.end(), more.begin(), more.end());
  }
  return ids;
}

std::shared_ptr<CaptureDevice> DeviceLayer::FindDevice(uint32_t id) const {
  for (const auto& manager : managers_) {
    if (!manager->is_initialised()) continue;
    if (auto device = manager->get_device(id)) return device;
  }
  return nullptr;
}

void DeviceLayer::RemoveDeviceFromManagers(uint32_t id) {
  for (const auto& manager : managers_)
    if (manager->is_initialised()) manager->remove_device(id);
}

}  // namespace zell
