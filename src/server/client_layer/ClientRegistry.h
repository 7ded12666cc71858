// Who is connected, which devices there are, and who wants what of which.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "foundation/events/EventQueue.h"
#include "server/client_layer/ClientConfig.h"
#include "server/client_layer/ClientEvents.h"
#include "server/client_layer/ClientStatus.h"
#include "server/core_layer/CoreEvents.h"
#include "server/core_layer/ICoreLayer.h"

namespace zell {

// Turns what clients ask for into commands for the devices. A device tracks while it has subscribers: the first one
// configures and starts it, the last one to leave stops it. Has no lock of its own.
class ClientRegistry : public IClientEventInHandler {
 public:
  struct Client {
    ClientStatus status;
    std::vector<uint32_t> subscriptions;  // device ids, the oldest first; none twice, and all of them exist

    bool is_subscribed_to(uint32_t device) const;
  };
  struct Device {
    DeviceInfo info;
    bool streaming = false;            // it tracks
    std::vector<uint32_t> hint_order;  // its subscribers; who subscribed or set hints last comes first
  };

  // All three outlive the registry.
  ClientRegistry(ClientConfig& config, ICoreEvents& core, EventQueue<ClientEventOut>& clients_out)
      : config_(config), core_(core), clients_out_(clients_out) {}

  const std::map<uint32_t, Client>& clients() const { return clients_; }
  const std::map<uint32_t, Device>& devices() const { return devices_; }
  const Device* find_device(uint32_t id) const;  // null for an unknown one
  uint32_t count_subscribers(uint32_t device) const;
  bool has_image_subscribers(uint32_t device) const;

  // Sends the device the settings that `fill` puts in.
  void configure(uint32_t device, const std::function<void(ConfigureTracking&)>& fill);
  // Stops or starts all devices that have subscribers.
  void apply_paused(bool paused);

  // Takes over the complete list of devices and tells every client.
  void update_devices(const std::vector<DeviceInfo>& devices);
  // Takes over what a device says of itself and tells its subscribers of another tracking mode.
  void update_status(const TrackingStatus& status);

  void process(const DeviceListQuery& event) override;
  void process(const PauseUpdate& event) override;
  void process(const PolicyFlagUpdate& event) override;
  void process(const LegacyPolicyFlagUpdate& event) override;
  void process(const ClientConnected& event) override;
  void process(const ClientDisconnected& event) override;
  void process(const DeviceSubscriptions& event) override;
  void process(const HeadsetNameUpdate& event) override;
  void process(const DeviceHintsUpdate& event) override;
  void process(const ClassifierThresholdsUpdate& event) override;

 private:
  using Clients = std::map<uint32_t, Client>;

  Client* find_client(uint32_t id);
  std::optional<uint32_t> find_device_id(const std::string& serial_number) const;

  void subscribe_to_device(uint32_t client_id, Client& client, uint32_t device_id);
  void configure_for_first(const Client& client, const Device& device, std::optional<TrackingMode> mode);
  void configure_for_another(const Client& client, const Device& device, std::optional<TrackingMode> mode);
  void unsubscribe_from_device(uint32_t client_id, Client& client, uint32_t device_id);
  // Makes these the client's only subscriptions.
  void set_subscriptions(uint32_t client_id, Client& client, std::vector<uint32_t> device_ids);

  void add_device(const DeviceInfo& info);
  bool remove_devices_except(const std::vector<DeviceInfo>& devices);
  void send_device_list(uint32_t client_id, const ClientStatus& client);
  std::vector<DeviceInfo> alter_device_info_list(const ClientStatus& client) const;

  void update_client_policy(uint32_t client_id, uint32_t set, uint32_t clear, const std::optional<std::string>& serial);
  void change_device_policy(Client& client, uint32_t device_id, uint32_t set, uint32_t clear);
  void send_policy_flags(uint32_t client_id, const ClientStatus& client, ClientStatus::DeviceId device);
  uint32_t pause_resume_flag() const { return config_.allow_pause_resume() ? kPauseResumeFlag : 0; }

  // The device that a client means: its first one when it names none. The log says who can't set what.
  std::optional<uint32_t> subscribed_device(uint32_t client_id, const std::optional<std::string>& serial,
                                            const char* subject, const char* value);
  void send_hints(uint32_t device_id);

  ClientConfig& config_;
  ICoreEvents& core_;
  EventQueue<ClientEventOut>& clients_out_;
  Clients clients_;                     // by id
  std::map<uint32_t, Device> devices_;  // by id
};

}  // namespace zell
