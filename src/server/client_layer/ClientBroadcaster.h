// The road of frames, images and samples from the devices to the clients.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "foundation/events/EventQueue.h"
#include "server/client_layer/ClientConfig.h"
#include "server/client_layer/ClientEvents.h"
#include "server/client_layer/ClientRegistry.h"
#include "server/core_layer/CoreEvents.h"

namespace zell {

// Addresses what a device reports to its subscribers. However many they are, poses are transformed once for each origin
// and pixels never copied. Has no lock of its own.
class ClientBroadcaster : public ICoreEventOutHandler {
 public:
  // All three outlive the broadcaster.
  ClientBroadcaster(ClientConfig& config, ClientRegistry& registry, EventQueue<ClientEventOut>& clients_out)
      : config_(config), registry_(registry), clients_out_(clients_out) {}

  void process(const CoreCalibEvent& event) override;
  void process(const CoreTrackingEvent& event) override;
  void process(const CoreImageEvent& event) override;
  void process(const CoreIMUEvent& event) override;
  void process(const CoreDeviceList& event) override { registry_.update_devices(event.devices); }
  void process(const TrackingStatus& event) override { registry_.update_status(event); }
  void process(const DeviceFailure&) override {}
  void process(const DeviceRecovered&) override {}
  void process(const FramerateUpdate& event) override;
  void process(const CoreFiducialEvent& event) override;
  void process(const CoreHeadPoseEvent& event) override;
  void process(const DeviceTemperatureEvent& event) override;

 private:
  // Null, with a line in the log, when there is no such device.
  const DeviceInfo* find_source(uint32_t device_id, const char* event_name) const;
  template <typename Wanted>
  std::vector<uint32_t> subscribers(uint32_t device_id, Wanted wanted) const;
  template <typename Event, typename Payload>
  void send(std::vector<uint32_t> clients, Payload&& payload, const DeviceInfo& device);
  // One event for the clients of each origin, in this order; `payload` makes its content.
  template <typename Event, typename MakePayload>
  void send_by_origin(const DeviceInfo& device, std::array<CoordinateOrigin, 2> order, MakePayload payload);

  ClientConfig& config_;
  ClientRegistry& registry_;
  EventQueue<ClientEventOut>& clients_out_;
};

}  // namespace zell
