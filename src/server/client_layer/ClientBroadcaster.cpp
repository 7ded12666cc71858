/*
 * Turns what devices report into events for the queue to the clients, each with the ids of its
 * receivers. Most handlers look up the device, drop the report when it is unknown, gather the
 * subscribers and push. Poses and calibrations go out in one event for each origin in use, images
 * and samples in a single one. Subscriptions are read from the registry for each report, so a
 * change counts from the next report on.
 */
#include "server/client_layer/ClientBroadcaster.h"

#include <memory>
#include <utility>

#include "foundation/log/Logger.h"
#include "server/client_layer/ClientOrigins.h"

namespace zell {
namespace {

// Both orders hold the same two origins and differ only in whose clients are served first. A
// client with an origin outside the list gets nothing from send_by_origin.
constexpr std::array kDeviceCenterFirst{OriginZellLegacy, OriginCamZero};
constexpr std::array kPrimaryCameraFirst{OriginCamZero, OriginZellLegacy};

}  // namespace

const DeviceInfo* ClientBroadcaster::find_source(uint32_t device_id, const char* event_name) const {
  if (const auto* device = registry_.find_device(device_id)) return &device->info;
  ZELL_LOG(console, error, "Discarding {} with unknown device_id: {}", event_name, device_id);
  return nullptr;
}

// `wanted` judges a client's status and is asked only about clients that subscribe to the device.
template <typename Wanted>
std::vector<uint32_t> ClientBroadcaster::subscribers(uint32_t device_id, Wanted wanted) const {
  std::vector<uint32_t> ids;
  for (const auto& [id, client] : registry_.clients())
    if (client.is_subscribed_to(device_id) && wanted(client.status)) ids.push_back(id);
  return ids;
}

// A payload made for this event is moved into it; one that belongs to a core event is const and
// gets copied by its own assignment.
template <typename Event, typename Payload>
void ClientBroadcaster::send(std::vector<uint32_t> clients, Payload&& payload, const DeviceInfo& device) {
  auto event = std::make_shared<Event>();
  event->client_ids = std::move(clients);
  event->event = std::forward<Payload>(payload);
  event->serial_number = device.serial_number;
  clients_out_.push(std::move(event));
}

template <typename Event, typename MakePayload>
void ClientBroadcaster::send_by_origin(const DeviceInfo& device, std::array<CoordinateOrigin, 2> order,
                                       MakePayload payload) {
  // With two clients on the first origin and one on the second, `payload` runs twice and two
  // events leave. With nobody on the second, it runs once.
  for (const CoordinateOrigin origin : order) {
    auto clients = subscribers(device.device_id, [origin](const auto& client) { return client.origin() == origin; });
    if (!clients.empty()) send<Event>(std::move(clients), payload(origin), device);
  }
}

void ClientBroadcaster::process(const CoreTrackingEvent& event) {
  if (const auto* device = find_source(event.event.device_id, "CoreTrackingEvent"))
    send_by_origin<ClientTrackingEvent>(*device, kDeviceCenterFirst, [&](CoordinateOrigin origin) {
      // The factor is read for each payload, so a new one takes effect without a restart.
      return TransformTrackingEvent(origin, event.event, config_.hand_scale_factor());
    });
}

void ClientBroadcaster::process(const CoreFiducialEvent& event) {
  if (const auto* device = find_source(event.event.device_id, "CoreFiducialEvent"))
    send_by_origin<ClientFiducialEvent>(*device, kDeviceCenterFirst, [&](CoordinateOrigin origin) {
      return TransformFiducialEvent(origin, event.event);
    });
}

// The content is the same for both origins, which here only decide the order of sending.
void ClientBroadcaster::process(const CoreHeadPoseEvent& event) {
  if (const auto* device = find_source(event.event.device_id, "CoreHeadPoseEvent"))
    send_by_origin<ClientHeadPoseEvent>(*device, kDeviceCenterFirst, [&](CoordinateOrigin) { return event.event; });
}

void ClientBroadcaster::process(const CoreCalibEvent& event) {
  if (const auto* device = find_source(event.event.device_id, "CoreCalibEvent"))
    send_by_origin<ClientCalibEvent>(*device, kPrimaryCameraFirst, [&](CoordinateOrigin) { return event.event; });
}

void ClientBroadcaster::process(const CoreImageEvent& event) {
  const uint32_t id = event.event.device_id;
  // A subscription alone brings no images: the client must also have them enabled for this very
  // device. Unlike in send_by_origin, the event is pushed even when nobody wants it.
  if (const auto* device = find_source(id, "CoreImageEvent"))
    send<ClientImageEvent>(subscribers(id, [id](const auto& client) { return client.images_enabled(id); }), event.event,
                           *device);
}

void ClientBroadcaster::process(const CoreIMUEvent& event) {
  const uint32_t id = event.event.device_id;
  if (const auto* device = find_source(id, "CoreIMUEvent"))
    send<ClientIMUEvent>(subscribers(id, [](const auto&) { return true; }), event.event, *device);
}

// Goes to every client, whatever it subscribes to.
void ClientBroadcaster::process(const DeviceTemperatureEvent& event) {
  auto result = std::make_shared<ClientDeviceTemperature>();
  for (const auto& [id, client] : registry_.clients()) result->client_ids.push_back(id);
  result->device_id = event.device_id;
  // An unknown device is no reason to drop the report; the serial number then keeps its initial
  // value.
  if (const auto* device = registry_.find_device(event.device_id)) result->serial_number = device->info.serial_number;
  result->temperatures = event.temperatures;
  clients_out_.push(std::move(result));
}

void ClientBroadcaster::process(const FramerateUpdate& event) {
  if (const auto* device = registry_.find_device(event.device_id)) {
    // Kept under the serial number, as are all settings of a camera. Clients are not told.
    config_.set_fps(device->info.serial_number, event.frame_rate);
  } else {
    ZELL_LOG(console, error, "Attempted to update FPS for non-existent device");
  }
}

}  // namespace zell
