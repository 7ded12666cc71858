// What client connections tell the client layer, and what they are to send.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "foundation/events/Dispatched.h"
#include "server/core_layer/CoreEvents.h"

namespace zell {

struct DeviceListQuery;
struct PauseUpdate;
struct PolicyFlagUpdate;
struct LegacyPolicyFlagUpdate;
struct ClientConnected;
struct ClientDisconnected;
struct DeviceSubscriptions;
struct HeadsetNameUpdate;
struct DeviceHintsUpdate;
struct ClassifierThresholdsUpdate;

class IClientEventInHandler {
 public:
  virtual ~IClientEventInHandler() = default;
  virtual void process(const DeviceListQuery& event) = 0;
  virtual void process(const PauseUpdate& event) = 0;
  virtual void process(const PolicyFlagUpdate& event) = 0;
  virtual void process(const LegacyPolicyFlagUpdate& event) = 0;
  virtual void process(const ClientConnected& event) = 0;
  virtual void process(const ClientDisconnected& event) = 0;
  virtual void process(const DeviceSubscriptions& event) = 0;
  virtual void process(const HeadsetNameUpdate& event) = 0;
  virtual void process(const DeviceHintsUpdate& event) = 0;
  virtual void process(const ClassifierThresholdsUpdate& event) = 0;
};

struct ClientCalibEvent;
struct ClientImageEvent;
struct ClientIMUEvent;
struct ClientHeadPoseEvent;
struct ClientTrackingEvent;
struct ClientPolicyFlags;
struct ClientDeviceList;
struct ClientFiducialEvent;
struct ClientDeviceTemperature;

class IClientEventOutHandler {
 public:
  virtual ~IClientEventOutHandler() = default;
  virtual void process(const ClientCalibEvent& event) = 0;
  virtual void process(const ClientImageEvent& event) = 0;
  virtual void process(const ClientIMUEvent& event) = 0;
  virtual void process(const ClientHeadPoseEvent& event) = 0;
  virtual void process(const ClientTrackingEvent& event) = 0;
  virtual void process(const ClientPolicyFlags& event) = 0;
  virtual void process(const ClientDeviceList& event) = 0;
  virtual void process(const ClientFiducialEvent& event) = 0;
  virtual void process(const ClientDeviceTemperature& event) = 0;
};

struct ClientEvent : Event {
  explicit ClientEvent(uint32_t client = 0) : client_id(client) {}
  uint32_t client_id;  // 0 in events that list several clients
};

struct ClientEventIn : ClientEvent {
  using Handler = IClientEventInHandler;
  using ClientEvent::ClientEvent;
  virtual void accept(Handler& handler) const = 0;
};

struct ClientEventOut : ClientEvent {
  using Handler = IClientEventOutHandler;
  using ClientEvent::ClientEvent;
  virtual void accept(Handler& handler) const = 0;
};

// ---- From a client: make one with the client's id, then fill in the rest ----

// The client has authenticated.
struct ClientConnected : Dispatched<ClientConnected, ClientEventIn> {
  using Dispatched::Dispatched;
  bool multi_device_aware = false;
  bool fiducial_tracking = false;
  bool device_center_origin = true;  // else the origin is the primary camera
};

struct ClientDisconnected : Dispatched<ClientDisconnected, ClientEventIn> {
  using Dispatched::Dispatched;
};

struct DeviceListQuery : Dispatched<DeviceListQuery, ClientEventIn> {
  using Dispatched::Dispatched;
};

struct PauseUpdate : Dispatched<PauseUpdate, ClientEventIn> {
  using Dispatched::Dispatched;
  bool paused = false;
};

// No flags at all ask for those in force.
struct PolicyFlagUpdate : Dispatched<PolicyFlagUpdate, ClientEventIn> {
  using Dispatched::Dispatched;
  uint32_t set_flags = 0;
  uint32_t clear_flags = 0;
  std::optional<std::string> device_serial;  // absent: for all devices
};

struct LegacyPolicyFlagUpdate : Dispatched<LegacyPolicyFlagUpdate, ClientEventIn> {
  using Dispatched::Dispatched;
  uint32_t policy_flags = 0;  // all that shall be set; the others are cleared
};

// All devices that the client wants from now on.
struct DeviceSubscriptions : Dispatched<DeviceSubscriptions, ClientEventIn> {
  using Dispatched::Dispatched;
  std::vector<std::string> serial_numbers;
};

struct HeadsetNameUpdate : Dispatched<HeadsetNameUpdate, ClientEventIn> {
  using Dispatched::Dispatched;
  std::string headset_name;
};

struct DeviceHintsUpdate : Dispatched<DeviceHintsUpdate, ClientEventIn> {
  using Dispatched::Dispatched;
  std::optional<std::string> device_serial;  // absent: the client's first device
  std::vector<std::string> hints;
};

struct ClassifierThresholdsUpdate : Dispatched<ClassifierThresholdsUpdate, ClientEventIn> {
  using Dispatched::Dispatched;
  std::optional<std::string> device_serial;  // absent: the client's first device
  ClassifierThresholds thresholds;
};

// ---- To one client ----

struct ClientPolicyFlags : Dispatched<ClientPolicyFlags, ClientEventOut> {
  using Dispatched::Dispatched;
  uint32_t policy_flags = 0;
  std::optional<std::string> device_serial;
};

struct ClientDeviceList : Dispatched<ClientDeviceList, ClientEventOut> {
  using Dispatched::Dispatched;
  std::vector<DeviceInfo> devices;
};

// ---- To all clients in `client_ids` ----

struct ClientDeviceTemperature : Dispatched<ClientDeviceTemperature, ClientEventOut> {
  std::vector<uint32_t> client_ids;
  uint32_t device_id = 0;                    // the server's own number
  std::optional<std::string> serial_number;  // absent for a device that has gone
  std::vector<float> temperatures;
};

// One device's data for the clients that share an origin. It goes stale when the data does.
template <typename T, typename Payload>
struct ClientBroadcast : Dispatched<T, ClientEventOut> {
  std::vector<uint32_t> client_ids;
  Payload event;
  std::string serial_number;  // of the device

  int64_t remaining_lifetime() const override { return event.remaining_lifetime(); }
};

struct ClientCalibEvent : ClientBroadcast<ClientCalibEvent, CalibEvent> {};
struct ClientTrackingEvent : ClientBroadcast<ClientTrackingEvent, TrackingEvent> {};
struct ClientImageEvent : ClientBroadcast<ClientImageEvent, ImageEvent> {};
struct ClientIMUEvent : ClientBroadcast<ClientIMUEvent, IMUEvent> {};
struct ClientFiducialEvent : ClientBroadcast<ClientFiducialEvent, FiducialEvent> {};
struct ClientHeadPoseEvent : ClientBroadcast<ClientHeadPoseEvent, HeadPoseEvent> {};

}  // namespace zell
