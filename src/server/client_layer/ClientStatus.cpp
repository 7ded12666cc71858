#include "server/client_layer/ClientStatus.h"

#include "foundation/log/Logger.h"

namespace zell {
namespace {

uint32_t FlagsOf(TrackingMode mode) {
  if (mode == TrackingMode::Hmd) return kHmdFlag;
  return mode == TrackingMode::Screentop ? kScreentopFlag : 0;
}

bool TouchesMode(uint32_t set, uint32_t clear) {
  return ((set | clear) & kTrackingModeFlags) != 0;
}

}  // namespace

ClientStatus::ClientStatus(const ClientConnected& client)
    : multi_device_aware_(client.multi_device_aware),
      fiducial_tracking_(client.fiducial_tracking),
      origin_(client.device_center_origin ? OriginZellLegacy : OriginCamZero) {}

const ClientStatus::DeviceStatus* ClientStatus::find(DeviceId device) const {
  if (!multi_device_aware_ || !device) return &default_status_;
  const auto found = devices_.find(*device);
  return found == devices_.end() ? nullptr : &found->second;
}

void ClientStatus::set_device(uint32_t device, const std::string& serial_number) {
  if (!multi_device_aware_) {
    default_status_.serial_number = serial_number;
    return;
  }
  const auto [entry, added] = devices_.try_emplace(device);
  DeviceStatus& status = entry->second;
  if (added) {
    status.images_enabled = default_status_.images_enabled;
  } else if (status.serial_number != serial_number) {
    ZELL_LOG(console, error, "Device serial number changed! device-id {} serial {} -> {}", device, status.serial_number,
             serial_number);
  }
  status.serial_number = serial_number;
}

uint32_t ClientStatus::policy_flags(DeviceId device) const {
  const DeviceStatus* status = find(device);
  return status ? status->tracking_mode_flags | (status->images_enabled ? kImagesFlag : 0) : 0;
}

bool ClientStatus::images_enabled(DeviceId device) const {
  const DeviceStatus* status = find(device);
  return status && status->images_enabled;
}

std::string ClientStatus::serial_number(DeviceId device) const {
  const DeviceStatus* status = find(device);
  return status ? status->serial_number : "";
}

void ClientStatus::set_images_enabled(bool enabled, DeviceId device) {
  if (!device)
    for (auto& [id, status] : devices_) status.images_enabled = enabled;
  if (DeviceStatus* status = find(device)) status->images_enabled = enabled;
}

std::vector<std::string> ClientStatus::hints(uint32_t device) const {
  const DeviceStatus* status = find(device);
  return status ? status->hints : std::vector<std::string>();
}

void ClientStatus::set_hints(uint32_t device, std::vector<std::string> hints) {
  if (DeviceStatus* status = find(device)) status->hints = std::move(hints);
}

std::optional<TrackingMode> ClientStatus::tracking_mode_for_flags(DeviceId device, uint32_t set, uint32_t clear) const {
  const DeviceStatus* status = find(device);
  if (!status || !TouchesMode(set, clear)) return std::nullopt;
  const uint32_t flags = (status->tracking_mode_flags | set) & ~clear;
  if (flags & kHmdFlag) return TrackingMode::Hmd;
  return flags & kScreentopFlag ? TrackingMode::Screentop : TrackingMode::Desktop;
}

void ClientStatus::update_tracking_mode_flags(DeviceId device, uint32_t set, uint32_t clear) {
  if (DeviceStatus* status = find(device))
    status->tracking_mode_flags = (status->tracking_mode_flags | (set & kTrackingModeFlags)) & ~clear;
}

void ClientStatus::set_tracking_mode(DeviceId device, TrackingMode mode) {
  if (DeviceStatus* status = find(device)) status->tracking_mode_flags = FlagsOf(mode);
}

void ClientStatus::remember_tracking_mode(DeviceId device, uint32_t set, uint32_t clear) {
  if (!multi_device_aware_) pending_tracking_mode_ = tracking_mode_for_flags(device, set, clear);
}

std::shared_ptr<ClientPolicyFlags> ClientStatus::make_policy_flags_event(uint32_t client, uint32_t base_flags,
                                                                         DeviceId device) const {
  auto event = std::make_shared<ClientPolicyFlags>(client);
  event->policy_flags = base_flags | policy_flags(device);
  if (multi_device_aware_ && device) event->device_serial = serial_number(device);
  return event;
}

}  // namespace zell
