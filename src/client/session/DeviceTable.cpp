#include "client/session/DeviceTable.h"

#include <algorithm>
#include <utility>

#include "client/ApiException.h"
#include "client/session/ZellConnection.h"
#include "client/session/ZellSession.h"
#include "foundation/json/SaturatingCast.h"
#include "foundation/log/Logger.h"
#include "wire/conversions/GeometryProtobuf.h"

namespace zell {
namespace {

uint32_t Thousandfold(float value) {
  return SaturatingCast<uint32_t>(static_cast<double>(value) * 1000);
}

ZellDevice::Description ReadDescription(const Message::Device& message) {
  return {.serial = message.serial_number(),
          .product_id = message.product_id(),
          .baseline = Thousandfold(message.baseline()),
          .info_1 = message.info_1(),
          .info_2 = message.info_2(),
          .info_3 = Thousandfold(message.info_3())};
}

uint32_t ReadStatus(const Message::Device& message) {
  return (message.tracking_active() ? eZellDeviceStatus_Streaming : 0) |
         (message.status_bit_2() ? eZellDeviceStatus_Bit2 : 0) | (message.status_bit_3() ? eZellDeviceStatus_Bit3 : 0) |
         (message.status_bit_4() ? eZellDeviceStatus_Bit4 : 0);
}

// What a list doesn't say stays as it was.
DeviceState ReadState(const Message::Device& message, const DeviceState& previous) {
  DeviceState state = previous;
  state.status = ReadStatus(message);
  state.has_transform = message.has_transform_rotation() && message.has_transform_translation();
  state.transform_available = message.transform_available();
  state.transform = TransformFromPB(message.transform_translation(), message.transform_rotation());
  if (message.has_extrinsics()) {
    state.extrinsics.clear();
    for (const Message::Extrinsic& camera : message.extrinsics().cameras())
      state.extrinsics.push_back(TransformFromPB(camera.translation(), camera.rotation()));
  }

  const uint32_t camera_count = message.has_camera_count() ? message.camera_count() : 2;
  if (camera_count > UINT8_MAX) throw api_exception(eZellResult_ProtocolError);
  state.camera_count = static_cast<uint8_t>(camera_count);

  if (message.has_calibration()) {
    if (!message.has_image_width() || !message.has_image_height()) {
      ZELL_LOG(zellc, error, "Device resolution must be specified");
      throw api_exception(eZellResult_ProtocolError);
    }
    state.image_width = message.image_width();
    state.image_height = message.image_height();
  }
  return state;
}

}  // namespace

void DeviceTable::Parse(const Message::DeviceList& first, const Message::DeviceList& second) {
  const std::shared_ptr<ZellConnection> connection = session_.connection();
  if (!connection) return;
  ++generation_;
  for (const Message::DeviceList* list : {&first, &second})
    for (const Message::Device& message : list->devices()) ParseDevice(message);
  LoseUnseenDevices();
  if (!connection->IsMultiDeviceAware()) ChoosePrimaryDevice();
}

void DeviceTable::ParseDevice(const Message::Device& message) {
  DeviceReference device;
  {
    const MutexLock lock(mutex_);
    if (const Entry* entry = FindSerial(message.serial_number())) device = entry->device;
  }
  const std::shared_ptr<const DeviceState> previous = device ? device->state() : std::make_shared<DeviceState>();
  const auto state = std::make_shared<const DeviceState>(ReadState(message, *previous));
  if (!device) device = DeviceReference::Adopt(new ZellDevice(++last_id_, ReadDescription(message)));
  device->set_state(state);
  device->frame_rate = message.framerate();

  bool is_new;
  {
    const MutexLock lock(mutex_);
    Entry& entry = devices_[device->id];
    is_new = !entry.device || entry.lost;
    entry = {device, generation_, false};
  }
  if (message.has_calibration()) {
    session_.calibrations().HandleCalibration(device->id, state->image_width, state->image_height,
                                              message.calibration());
  }
  if (is_new) return Queue(device, &DeviceTable::ReportDevice);
  if (state->status != previous->status) Queue(device, &DeviceTable::ReportStatus);
  if (state->transform != previous->transform) Queue(device, &DeviceTable::ReportTransform);
}

void DeviceTable::LoseUnseenDevices() {
  std::vector<DeviceReference> lost;
  {
    const MutexLock lock(mutex_);
    for (auto& [id, entry] : devices_) {
      if (entry.generation == generation_ || entry.lost) continue;
      entry.lost = true;
      lost.push_back(entry.device);
      if (primary_id_ != id) continue;
      primary_id_ = 0;
      primary_set_ = false;
    }
  }
  for (const DeviceReference& device : lost) {
    Queue(device, &DeviceTable::ReportLoss);
    Queue(device, &DeviceTable::RemoveLost);
  }
}

void DeviceTable::ChoosePrimaryDevice() {
  const MutexLock lock(mutex_);
  if (primary_id_ != 0) return;
  for (const auto& [id, entry] : devices_) {
    if (entry.lost) continue;
    primary_id_ = id;
    subscriptions_.insert(entry.device->serial);
    return;
  }
}

void DeviceTable::Queue(const DeviceReference& device, Report report) {
  session_.queue().Post([this, device, report] {
    if (const std::shared_ptr<ZellConnection> connection = session_.connection())
      (this->*report)(*device, {connection.get(), device->id});
  });
}

void DeviceTable::ReportDevice(ZellDevice& device, const ZellDeviceRef& name) {
  device.reported_status = device.state()->status;
  session_.event().Set(eZellEventType_Device, ZellDeviceEvent{0, name, device.reported_status});
  session_.event().device_id = device.id;
}

void DeviceTable::ReportStatus(ZellDevice& device, const ZellDeviceRef& name) {
  const uint32_t previous = std::exchange(device.reported_status, device.state()->status);
  if (device.reported_status == previous) return;
  session_.event().Set(eZellEventType_DeviceStatusChange,
                       ZellDeviceStatusChangeEvent{name, previous, device.reported_status});
  session_.event().device_id = device.id;
}

void DeviceTable::ReportTransform(ZellDevice& device, const ZellDeviceRef&) {
  session_.event().Set(eZellEventType_DeviceTransformChange);
  session_.event().device_id = device.id;
}

void DeviceTable::ReportLoss(ZellDevice& device, const ZellDeviceRef& name) {
  session_.event().Set(eZellEventType_DeviceFailure, ZellDeviceEvent{0, name, eZellResult_DeviceFailure});
  session_.event().device_id = device.id;
}

void DeviceTable::RemoveLost(ZellDevice& device, const ZellDeviceRef&) {
  bool subscribed;
  {
    const MutexLock lock(mutex_);
    const auto entry = devices_.find(device.id);
    if (entry == devices_.end() || !entry->second.lost) return;
    devices_.erase(entry);
    subscribed = subscriptions_.erase(device.serial) > 0;
  }
  session_.frames().Remove(device.id);
  if (subscribed) session_.UpdateSubscriptions("", false, false);
}

void DeviceTable::HandleTemperatures(const Message::DeviceTemperature& temperatures,
                                     std::optional<uint32_t> device_id) {
  const uint32_t id = device_id.value_or(temperatures.device_id());
  if (id == 0) return;
  const MutexLock lock(temperature_mutex_);
  temperatures_[id].assign(temperatures.temperatures().begin(), temperatures.temperatures().end());
}

void DeviceTable::HandleFrame(const Message::Frame& frame, uint32_t device_id) {
  const std::shared_ptr<ZellConnection> connection = session_.connection();
  const MutexLock lock(mutex_);
  const auto source = devices_.find(device_id);
  if (source == devices_.end()) return;
  source->second.device->frame_rate = frame.device_framerate();
  for (const Message::Device& device : frame.devices()) {
    const Entry* entry = FindSerial(device.serial_number());
    if (entry) entry->device->frame_rate = device.framerate();
  }
  // The server chooses the device of a client that doesn't choose itself.
  if (connection && !connection->IsMultiDeviceAware() && !primary_set_ && !source->second.lost) primary_id_ = device_id;
}

const DeviceTable::Entry* DeviceTable::FindSerial(std::string_view serial) const {
  const auto found = std::find_if(devices_.begin(), devices_.end(),
                                  [serial](const auto& item) { return item.second.device->serial == serial; });
  return found == devices_.end() ? nullptr : &found->second;
}

uint32_t DeviceTable::GetId(std::string_view serial) const {
  const MutexLock lock(mutex_);
  const Entry* entry = FindSerial(serial);
  return entry ? entry->device->id : 0;
}

DeviceReference DeviceTable::GetDevice(uint32_t id) const {
  const MutexLock lock(mutex_);
  const auto found = devices_.find(id);
  if (found == devices_.end()) throw api_exception(eZellResult_UnknownDevice);
  return found->second.device;
}

DeviceReference DeviceTable::FindDevice(uint32_t id) const {
  const MutexLock lock(mutex_);
  auto found = devices_.find(id);
  if (found == devices_.end()) found = devices_.find(primary_id_);
  return found == devices_.end() ? DeviceReference() : found->second.device;
}

uint32_t DeviceTable::GetPrimaryId() const {
  const MutexLock lock(mutex_);
  return primary_id_;
}

eZellResult DeviceTable::GetDeviceList(ZellDeviceRef* devices, uint32_t* count) const {
  if (!count) return eZellResult_InvalidArgument;
  const std::shared_ptr<ZellConnection> connection = session_.connection();
  if (!connection) return eZellResult_NotConnected;
  const MutexLock lock(mutex_);
  const uint32_t capacity = std::exchange(*count, static_cast<uint32_t>(devices_.size()));
  if (!devices) return eZellResult_Success;
  if (capacity < devices_.size()) return eZellResult_BufferTooSmall;
  for (const auto& [id, entry] : devices_) *devices++ = {connection.get(), id};
  return eZellResult_Success;
}

float DeviceTable::GetDeviceFrameRate(const ZellDevice* device) const {
  const uint32_t id = GetIdOrPrimary(device);
  const MutexLock lock(mutex_);
  const auto found = devices_.find(id);
  return found == devices_.end() ? 0.0f : found->second.device->frame_rate.load();
}

std::vector<Matrix4f> DeviceTable::GetDeviceExtrinsics(const ZellDevice* device) const {
  const uint32_t id = GetIdOrPrimary(device);
  const MutexLock lock(mutex_);
  const auto found = devices_.find(id);
  if (found == devices_.end()) return {};
  return found->second.device->state()->extrinsics;
}

bool DeviceTable::GetDeviceTemperatures(const ZellDevice* device, const float** temperatures, int32_t* count) const {
  const uint32_t id = GetIdOrPrimary(device);
  const MutexLock lock(temperature_mutex_);
  const auto found = temperatures_.find(id);
  if (found == temperatures_.end()) return false;
  *temperatures = found->second.data();
  *count = static_cast<int32_t>(found->second.size());
  return true;
}

void DeviceTable::SetPrimaryDevice(const std::string& serial) {
  const MutexLock lock(mutex_);
  const Entry* entry = FindSerial(serial);
  if (!entry) throw api_exception(eZellResult_UnknownDevice);
  primary_id_ = entry->device->id;
  primary_set_ = true;
}

std::vector<std::string> DeviceTable::ChangeSubscriptions(const std::string& serial, bool subscribe, bool clear_first) {
  const MutexLock lock(mutex_);
  if (clear_first) subscriptions_.clear();
  if (subscribe && FindSerial(serial))
    subscriptions_.insert(serial);
  else
    subscriptions_.erase(serial);
  return {subscriptions_.begin(), subscriptions_.end()};
}

}  // namespace zell
