#include "server/client_layer/ClientRegistry.h"

#include <algorithm>
#include <memory>
#include <string_view>
#include <utility>

#include "cameras/capture/transforms/DefaultDeviceTransforms.h"
#include "foundation/log/Logger.h"
#include "server/client_layer/ClientOrigins.h"

namespace zell {
namespace {

// Of one client for one device. Every change makes the server go through the hints of all clients again.
constexpr size_t kMostHints = 100;

bool Contains(const std::vector<uint32_t>& ids, uint32_t id) {
  return std::find(ids.begin(), ids.end(), id) != ids.end();
}

void MoveToFront(std::vector<uint32_t>& ids, uint32_t id) {
  std::erase(ids, id);
  ids.insert(ids.begin(), id);
}

}  // namespace

bool ClientRegistry::Client::is_subscribed_to(uint32_t device) const {
  return Contains(subscriptions, device);
}

const ClientRegistry::Device* ClientRegistry::find_device(uint32_t id) const {
  const auto found = devices_.find(id);
  return found == devices_.end() ? nullptr : &found->second;
}

std::optional<uint32_t> ClientRegistry::find_device_id(const std::string& serial_number) const {
  for (const auto& [id, device] : devices_)
    if (device.info.serial_number == serial_number) return id;
  return std::nullopt;
}

ClientRegistry::Client* ClientRegistry::find_client(uint32_t id) {
  const auto found = clients_.find(id);
  return found == clients_.end() ? nullptr : &found->second;
}

uint32_t ClientRegistry::count_subscribers(uint32_t device) const {
  return static_cast<uint32_t>(std::count_if(
      clients_.begin(), clients_.end(), [device](const auto& entry) { return entry.second.is_subscribed_to(device); }));
}

bool ClientRegistry::has_image_subscribers(uint32_t device) const {
  return std::any_of(clients_.begin(), clients_.end(), [device](const auto& entry) {
    return entry.second.is_subscribed_to(device) && entry.second.status.images_enabled(device);
  });
}

void ClientRegistry::configure(uint32_t device, const std::function<void(ConfigureTracking&)>& fill) {
  auto command = std::make_shared<ConfigureTracking>(device);
  fill(*command);
  core_.push_event(std::move(command));
}

// ---- Clients and their subscriptions ----

void ClientRegistry::process(const ClientConnected& event) {
  const auto [entry, added] = clients_.try_emplace(event.client_id, Client{ClientStatus(event), {}});
  Client& client = entry->second;
  if (!added) {  // it may only choose another origin
    client.status.set_origin(ClientStatus(event).origin());
    return;
  }
  if (!devices_.empty() && !client.status.multi_device_aware())
    subscribe_to_device(event.client_id, client, devices_.rbegin()->first);
}

void ClientRegistry::process(const ClientDisconnected& event) {
  Client* client = find_client(event.client_id);
  if (!client) return;
  set_subscriptions(event.client_id, *client, {});
  clients_.erase(event.client_id);
}

void ClientRegistry::process(const HeadsetNameUpdate& event) {
  if (Client* client = find_client(event.client_id)) {
    client->status.set_headset_name(event.headset_name);
  } else {
    ZELL_LOG(console, error, "Failed attempt to set host device name.");
  }
}

void ClientRegistry::process(const DeviceSubscriptions& event) {
  Client* client = find_client(event.client_id);
  if (!client || !client->status.multi_device_aware()) return;
  std::vector<uint32_t> wanted;
  for (const std::string& serial_number : event.serial_numbers)
    if (const auto device = find_device_id(serial_number)) wanted.push_back(*device);
  set_subscriptions(event.client_id, *client, std::move(wanted));
}

void ClientRegistry::set_subscriptions(uint32_t client_id, Client& client, std::vector<uint32_t> device_ids) {
  for (const uint32_t device : std::vector(client.subscriptions))
    if (!Contains(device_ids, device)) unsubscribe_from_device(client_id, client, device);
  std::sort(device_ids.begin(), device_ids.end());
  for (const uint32_t device : device_ids)
    if (!client.is_subscribed_to(device)) subscribe_to_device(client_id, client, device);
}

void ClientRegistry::subscribe_to_device(uint32_t client_id, Client& client, uint32_t device_id) {
  Device& device = devices_.at(device_id);
  const bool first = count_subscribers(device_id) == 0;
  client.subscriptions.push_back(device_id);
  client.status.set_device(device_id, device.info.serial_number);

  const auto mode = client.status.take_pending_tracking_mode();
  if (mode) config_.set_tracking_mode(device.info.serial_number, *mode);
  if (first) {
    configure_for_first(client, device, mode);
    if (!config_.paused()) core_.push_event(std::make_shared<StartTracking>(device_id));
  } else {
    configure_for_another(client, device, mode);
  }
  MoveToFront(device.hint_order, client_id);
  send_hints(device_id);

  const uint32_t flags = client.status.policy_flags(device_id);
  client.status.set_tracking_mode(device_id, device.info.tracking_mode);
  if (client.status.policy_flags(device_id) != flags) send_policy_flags(client_id, client.status, device_id);
}

void ClientRegistry::configure_for_first(const Client& client, const Device& device, std::optional<TrackingMode> mode) {
  const uint32_t id = device.info.device_id;
  const std::string& serial_number = device.info.serial_number;
  configure(id, [&](ConfigureTracking& command) {
    command.tracking_mode = mode;
    if (mode) command.auto_exposure_enabled = config_.autoexposure_enabled(*mode);
    command.camera_orientation = config_.camera_orientation(serial_number);
    command.images_on = client.status.images_enabled(id) && config_.allow_images();
    command.image_mask = config_.image_mask(serial_number);
    command.frame_rate = config_.fps(serial_number);
    command.fiducial_tracking = client.status.fiducial_tracking();
  });
}

// Takes nothing away from the clients that are there already.
void ClientRegistry::configure_for_another(const Client& client, const Device& device,
                                           std::optional<TrackingMode> mode) {
  const uint32_t id = device.info.device_id;
  const bool images = client.status.images_enabled(id) && config_.allow_images();
  const bool fiducials = client.status.fiducial_tracking();
  if (!mode && !images && !fiducials) return;
  configure(id, [&](ConfigureTracking& command) {
    command.tracking_mode = mode;
    if (mode) command.auto_exposure_enabled = config_.autoexposure_enabled(*mode);
    if (images) command.images_on = true;
    if (fiducials) command.fiducial_tracking = true;
  });
}

void ClientRegistry::unsubscribe_from_device(uint32_t client_id, Client& client, uint32_t device_id) {
  std::erase(devices_.at(device_id).hint_order, client_id);
  if (!client.status.hints(device_id).empty()) send_hints(device_id);
  std::erase(client.subscriptions, device_id);

  if (count_subscribers(device_id) == 0) core_.push_event(std::make_shared<StopTracking>(device_id));
  const bool fiducials_wanted = std::any_of(clients_.begin(), clients_.end(), [device_id](const auto& entry) {
    return entry.second.status.fiducial_tracking() && entry.second.is_subscribed_to(device_id);
  });
  if (client.status.fiducial_tracking() && !fiducials_wanted)
    configure(device_id, [](ConfigureTracking& command) { command.fiducial_tracking = false; });
}

// ---- Devices ----

void ClientRegistry::update_devices(const std::vector<DeviceInfo>& devices) {
  bool changed = false;
  for (const DeviceInfo& info : devices) {
    if (const auto known = devices_.find(info.device_id); known != devices_.end()) {
      known->second.info = info;
    } else {
      add_device(info);
      changed = true;
    }
  }
  changed |= remove_devices_except(devices);
  // Clients that know only one device follow the newest.
  for (auto& [id, client] : clients_)
    if (changed && !devices_.empty() && !client.status.multi_device_aware())
      set_subscriptions(id, client, {devices_.rbegin()->first});
  for (const auto& [id, client] : clients_) send_device_list(id, client.status);
}

void ClientRegistry::add_device(const DeviceInfo& info) {
  Device& device = devices_[info.device_id];
  device.info = info;
  device.info.camera_orientation = config_.camera_orientation(info.serial_number);
  configure(info.device_id, [&](ConfigureTracking& command) {
    command.camera_orientation = device.info.camera_orientation;
    command.tracking_mode = config_.tracking_mode(info.serial_number);
  });
}

bool ClientRegistry::remove_devices_except(const std::vector<DeviceInfo>& devices) {
  const size_t removed = std::erase_if(devices_, [&devices](const auto& entry) {
    return std::none_of(devices.begin(), devices.end(),
                        [&entry](const DeviceInfo& info) { return info.device_id == entry.first; });
  });
  for (auto& [id, client] : clients_)
    std::erase_if(client.subscriptions, [this](uint32_t device) { return !find_device(device); });
  return removed > 0;
}

void ClientRegistry::process(const DeviceListQuery& event) {
  if (const Client* client = find_client(event.client_id)) {
    send_device_list(event.client_id, client->status);
  } else {
    ZELL_LOG(console, warning, "DeviceListQuery recieved from client with no requested origin");
  }
}

void ClientRegistry::send_device_list(uint32_t client_id, const ClientStatus& client) {
  auto list = std::make_shared<ClientDeviceList>(client_id);
  list->devices = MakeClientDeviceList(client.origin(), alter_device_info_list(client));
  clients_out_.push(std::move(list));
}

// All devices. In a headset that we know they are where its maker put them, unless the user has said otherwise.
std::vector<DeviceInfo> ClientRegistry::alter_device_info_list(const ClientStatus& client) const {
  std::vector<DeviceInfo> list;
  list.reserve(devices_.size());
  for (const auto& [id, device] : devices_) {
    DeviceInfo& info = list.emplace_back(device.info);
    if (info.has_custom_device_transform || client.headset_name().empty()) continue;
    if (const Matrix4f* transform = FindDefaultDeviceTransform(client.headset_name(), info.hardware_name)) {
      info.transforms.device = *transform;
    } else {
      ZELL_LOG(console, info, "No default device transform available for {}",
               std::string_view(client.headset_name()).substr(0, 100));
    }
  }
  return list;
}

void ClientRegistry::update_status(const TrackingStatus& status) {
  const auto found = devices_.find(status.device_id);
  if (found == devices_.end()) {
    ZELL_LOG(console, info, "Status for device {} added, but this device does not exist.", status.device_id);
    return;
  }
  Device& device = found->second;
  const bool mode_changed = device.info.tracking_mode != status.tracking_mode;
  device.info.camera_orientation = status.camera_orientation;
  device.info.tracking_mode = status.tracking_mode;
  device.info.tracking = status.tracking;  // for the clients' next list
  device.streaming = status.tracking;

  for (auto& [id, client] : clients_) {
    if (!client.is_subscribed_to(status.device_id)) continue;
    const uint32_t flags = client.status.policy_flags(status.device_id);
    client.status.set_tracking_mode(status.device_id, status.tracking_mode);
    if (!mode_changed && client.status.policy_flags(status.device_id) == flags) continue;
    ZELL_LOG(console, info, "Tracking mode has been changed to {} for device {} (client {})",
             to_string(status.tracking_mode), status.device_id, id);
    send_policy_flags(id, client.status, status.device_id);
  }
}

// ---- Policies and pause ----

void ClientRegistry::process(const PolicyFlagUpdate& event) {
  update_client_policy(event.client_id, event.set_flags, event.clear_flags, event.device_serial);
}

void ClientRegistry::process(const LegacyPolicyFlagUpdate& event) {
  const Client* client = find_client(event.client_id);
  if (!client) return;
  const uint32_t flags = event.policy_flags;
  const bool is_query = flags == (client->status.policy_flags({}) | pause_resume_flag());
  update_client_policy(event.client_id, is_query ? 0 : flags, is_query ? 0 : ~flags, std::nullopt);
}

void ClientRegistry::update_client_policy(uint32_t client_id, uint32_t set, uint32_t clear,
                                          const std::optional<std::string>& serial) {
  const ClientStatus::DeviceId device = serial ? find_device_id(*serial) : std::nullopt;
  if (serial && !device) {
    ZELL_LOG(console, info, "Discarding PolicyFlagUpdate for unknown device (serial: {})", *serial);
    return;
  }
  Client* client = find_client(client_id);
  if (!client || (set & clear)) return;
  if (!set && !clear) {
    send_policy_flags(client_id, client->status, device);
    return;
  }
  const bool images_changed = (set | clear) & kImagesFlag;
  if (images_changed) client->status.set_images_enabled(set & kImagesFlag, device);
  if (client->subscriptions.empty()) client->status.remember_tracking_mode(device, set, clear);
  for (const uint32_t subscribed : client->subscriptions) {
    if (device && *device != subscribed) continue;
    change_device_policy(*client, subscribed, set, clear);
    client->status.update_tracking_mode_flags(device, set, clear);
  }
  // Another tracking mode is answered when the device has taken it.
  if (images_changed) send_policy_flags(client_id, client->status, device);
}

void ClientRegistry::change_device_policy(Client& client, uint32_t device_id, uint32_t set, uint32_t clear) {
  const auto mode = client.status.tracking_mode_for_flags(device_id, set, clear);
  if (mode) config_.set_tracking_mode(client.status.serial_number(device_id), *mode);
  std::optional<bool> images_on;
  if (config_.allow_images() && (set & kImagesFlag)) images_on = true;
  if (config_.allow_images() && (clear & kImagesFlag) && !has_image_subscribers(device_id)) images_on = false;
  if (!mode && !images_on) return;
  configure(device_id, [&](ConfigureTracking& command) {
    command.tracking_mode = mode;
    command.images_on = images_on;
  });
}

void ClientRegistry::send_policy_flags(uint32_t client_id, const ClientStatus& client, ClientStatus::DeviceId device) {
  clients_out_.push(client.make_policy_flags_event(client_id, pause_resume_flag(), device));
}

void ClientRegistry::process(const PauseUpdate& event) {
  if (config_.allow_pause_resume()) apply_paused(event.paused);
}

void ClientRegistry::apply_paused(bool paused) {
  for (const auto& [id, device] : devices_) {
    if (count_subscribers(id) == 0) continue;
    if (paused) {
      core_.push_event(std::make_shared<StopTracking>(id));
    } else {
      core_.push_event(std::make_shared<StartTracking>(id));
    }
  }
}

// ---- Hints and thresholds ----

std::optional<uint32_t> ClientRegistry::subscribed_device(uint32_t client_id, const std::optional<std::string>& serial,
                                                          const char* subject, const char* value) {
  const Client* client = find_client(client_id);
  if (!client) {
    ZELL_LOG(console, error, "Failed attempt to update {}: client {} doesn't exist.", subject, client_id);
    return std::nullopt;
  }
  for (const uint32_t device : client->subscriptions)
    if (!serial || devices_.at(device).info.serial_number == *serial) return device;
  ZELL_LOG(console, error, "Client {} tried to set {} for a device that it's not subscribed to", client_id, value);
  return std::nullopt;
}

void ClientRegistry::process(const DeviceHintsUpdate& event) {
  const auto device = subscribed_device(event.client_id, event.device_serial, "hints", "hints");
  if (!device) return;
  if (event.hints.size() > kMostHints) {
    ZELL_LOG(console, error, "Client {} tried to set {} hints at once", event.client_id, event.hints.size());
    return;
  }
  clients_.at(event.client_id).status.set_hints(*device, event.hints);
  MoveToFront(devices_.at(*device).hint_order, event.client_id);
  send_hints(*device);
}

void ClientRegistry::process(const ClassifierThresholdsUpdate& event) {
  if (const auto device = subscribed_device(event.client_id, event.device_serial, "threshold", "a threshold value"))
    core_.push_event(std::make_shared<ClassifierThresholdsCoreEvent>(*device, event.thresholds));
}

// The hints that always hold, then those of the clients. Duplicates stay.
void ClientRegistry::send_hints(uint32_t device_id) {
  std::vector<std::string> all = config_.mandatory_hints();
  const size_t mandatory = all.size();
  for (const uint32_t client : devices_.at(device_id).hint_order) {
    const std::vector<std::string> hints = clients_.at(client).status.hints(device_id);
    all.insert(all.end(), hints.begin(), hints.end());
  }
  if (all.size() == mandatory) all.insert(all.end(), config_.default_hints().begin(), config_.default_hints().end());
  core_.push_event(std::make_shared<AggregateHintsUpdate>(device_id, std::move(all)));
}

}  // namespace zell
