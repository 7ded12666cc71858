/*
 * Runs the loop that serves the clients by turns: first their requests from network_queue_, for
 * about a millisecond at most, then one event from the client layer. The event's accept leads back
 * into the process overload for its type, which finds the addressed connections through
 * for_client. What goes to several clients is serialized once and shared among them. start chooses
 * a server and launches the thread, and stop ends both before it handles what is left over.
 */
#include "server/network_layer/NetworkLayer.h"

#include <chrono>
#include <optional>

#include "foundation/log/Logger.h"
#include "server/network_layer/EventMessages.h"

namespace zell {

namespace {

using namespace std::chrono_literals;

// Requests end the wait early; clients that have gone are noticed after it.
constexpr auto wait_for_event = 50ms;
// Then the events get their turn, however much the clients ask for.
constexpr auto longest_time_for_requests = 1ms;

StatsCounter::Counter& counter(const char* name) {
  return StatsCounter::instance().counter(name);
}

}  // namespace

// The total grows with each event, but the window passes over a timestamp equal to its newest, so
// a frame told in two events in a row enters the rate once. Ten frames that are 10 ms apart span
// 90 ms with nine intervals, which gives 9 / 0.09 = 100 per second.
template <size_t window>
void NetworkLayer::Rate<window>::count(int64_t timestamp) {
  latest.add(timestamp);
  ++total;
  per_second = latest.per_second();
}

NetworkLayer::NetworkLayer(IClientLayer& client_layer, std::function<void()> on_failure)
    : client_layer_(client_layer),
      on_failure_(std::move(on_failure)),
      total_events_(counter("NetworkLayer::total_events")),
      total_dark_frames_(counter("NetworkLayer::total_dark_frames")),
      images_{counter("NetworkLayer::total_image_events"), counter("NetworkLayer::image_events_per_second")},
      imu_samples_{counter("NetworkLayer::total_imu_events"), counter("NetworkLayer::imu_events_per_second")},
      tracking_frames_{counter("NetworkLayer::total_tracking_events"),
                       counter("NetworkLayer::tracking_events_per_second")} {}

NetworkLayer::~NetworkLayer() {
  stop();
}

// --- Start and stop

bool NetworkLayer::start(const std::vector<std::shared_ptr<vek::net::Server>>& candidates) {
  for (const auto& server : candidates) {
    if (!try_to_serve(server)) continue;
    ZELL_LOG(console, info, "Serving applications at {}", server->getAddress());
    // Set before the thread exists. Requests that arrive in between wait in network_queue_.
    server_ = server;
    thread_ = std::jthread([this] { poll_client_layer(); });
    return true;
  }
  return false;
}

bool NetworkLayer::try_to_serve(const std::shared_ptr<vek::net::Server>& server) {
  // Listening begins before the server starts, so that no early connection is missed.
  if (!server->addListener(&clients_)) {
    ZELL_LOG(server, error, "Failed to add server listener!");
    return false;
  }
  try {
    server->start();
    return true;
  } catch (const std::exception& error) {
    ZELL_LOG(server, error, "Exception starting server: {}", error.what());
    // A server that couldn't start must not keep a pointer to clients_ while the next candidate is
    // tried.
    server->removeListener(&clients_);
    return false;
  }
}

void NetworkLayer::stop() {
  // The flag comes before the wake. The other way round, the thread could wake, find the flag
  // still unset and go back to waiting.
  stopping_ = true;
  network_queue_.close();
  client_layer_.wake();
  // After the join this thread may use the connections in place of the layer's own. The checks
  // here and on server_ cover a layer that never started or was stopped before.
  if (thread_.joinable()) thread_.join();
  if (server_) {
    server_->removeListener(&clients_);
    ZELL_LOG(console, info, "Stopping ZellC {} Server", "TCP");
    server_->stop();
    ZELL_LOG(console, info, "ZellC {} Server Stopped", "TCP");
    server_.reset();
  }
  // The server has stopped, so this deals with what clients had asked for until then. Clients that
  // have already closed are not found here; reapClosedConnections below handles their remaining
  // messages.
  while (const auto waiting = network_queue_.pop(0ms)) {
    if (ClientConnection* client = clients_.getConnection(waiting->client_id)) client->handleRemainingMessages();
  }
  clients_.reapClosedConnections();
}

// --- The thread

void NetworkLayer::poll_client_layer() try {
  while (!stopping_) run_turn();
} catch (const std::exception& error) {
  // What for_client catches doesn't get this far. An exception from a request, or from building a
  // message ahead of for_client, does, and it ends the loop for good.
  ZELL_LOG(console, error, "Network Layer loop ended by exception: {}", error.what());
  on_failure_();
}

void NetworkLayer::run_turn() {
  // With requests left over, the client layer is only asked in passing, and the next turn comes
  // back to them at once.
  const std::chrono::milliseconds wait = handle_requests() ? wait_for_event : 0ms;
  const auto event = client_layer_.get_next_event(wait);
  // No pointer from getConnection is held across this line: handle_requests is done with its own,
  // and the event's process looks its clients up afresh. It also runs in turns without an event,
  // so closed connections don't pile up while the devices are silent.
  clients_.reapClosedConnections();
  if (!event) {
    ZELL_LOG(console, trace, "NetworkLayer did not receive an event in {}ms", wait.count());
    return;
  }
  event->accept(*this);
  ++total_events_;
}

bool NetworkLayer::handle_requests() {
  const auto deadline = std::chrono::steady_clock::now() + longest_time_for_requests;
  while (const auto waiting = network_queue_.pop(0ms)) {
    if (ClientConnection* client = clients_.getConnection(waiting->client_id)) client->handleNextMessage();
    // Checked after the work, so each turn handles at least one waiting request, however long it
    // takes. If that was the last one, the false only costs a turn without waiting.
    if (std::chrono::steady_clock::now() > deadline) return false;
  }
  return true;
}

// --- Events. What goes wrong with one client is no matter of the others.

template <class Action>
void NetworkLayer::for_client(uint32_t client_id, Action action) {
  ClientConnection* client = clients_.getConnection(client_id);
  // A client can leave after an event was addressed to it, so a missing one is passed over in
  // silence.
  if (!client) return;
  try {
    action(*client);
  } catch (const std::exception& error) {
    ZELL_LOG(server, error, "Exception sending to client {}: {}", client_id, error.what());
  }
}

void NetworkLayer::send_event(Message::Message message, const std::string& device_serial,
                              const std::vector<uint32_t>& client_ids) {
  // An empty serial leaves the field unset, as for fiducial markers, which are sent without one.
  if (!device_serial.empty()) message.set_device_serial(device_serial);
  const vek::net::SharedData envelope = Serialize(message);
  for (const uint32_t id : client_ids) {
    for_client(id, [&](ClientConnection& client) { client.on_event(envelope); });
  }
}

void NetworkLayer::process(const ClientTrackingEvent& event) {
  send_event(BuildFrameEvent(event.event), event.serial_number, event.client_ids);
  tracking_frames_.count(event.event.timestamp);
}

void NetworkLayer::process(const ClientIMUEvent& event) {
  send_event(BuildIMUReadingEvent(event.event), event.serial_number, event.client_ids);
  imu_samples_.count(event.event.timestamp);
}

void NetworkLayer::process(const ClientHeadPoseEvent& event) {
  send_event(BuildHeadPoseEvent(event.event), event.serial_number, event.client_ids);
}

void NetworkLayer::process(const ClientFiducialEvent& event) {
  // Each marker becomes a message of its own, so an event without detections sends nothing.
  for (const auto& marker : event.event.detections) send_event(BuildFiducialUpdateEvent(marker), {}, event.client_ids);
}

void NetworkLayer::process(const ClientCalibEvent& event) {
  Message::Message message = BuildCalibrationEvent(event.event);
  message.set_device_serial(event.serial_number);
  const vek::net::SharedData envelope = Serialize(message);
  // Not done by send_event, because a connection takes calibrations through on_calib and not
  // on_event.
  for (const uint32_t id : event.client_ids) {
    for_client(id, [&](ClientConnection& client) { client.on_calib(envelope); });
  }
}

void NetworkLayer::process(const ClientImageEvent& event) {
  // The message exists in two forms, each built when the first client needs it. With three
  // clients, of which one knows no calibration messages, the form with the calibration is built
  // once for that one, and the other form once for the remaining two.
  std::optional<ImageMessageParts> with_calibration, without_calibration;
  const auto parts_for = [&](const ClientConnection& client) -> const ImageMessageParts& {
    // When the event has no calibration, all clients share the plain form.
    const bool needs_calibration = !client.supportsCalibrationMessage() && event.event.calibration;
    auto& parts = needs_calibration ? with_calibration : without_calibration;
    if (!parts) {
      std::optional<CalibrationBinary> calibration;
      if (needs_calibration) calibration = event.event.calibration->to_binary();
      parts = BuildImageMessage(MakeCameraImages(event.event), event.serial_number,
                                static_cast<uint64_t>(event.event.frame_number), calibration);
    }
    return *parts;
  };
  for (const uint32_t id : event.client_ids) {
    // parts_for is called inside for_client, so a failure to build is caught there. The form then
    // stays empty, and the next client that needs it tries again.
    for_client(id, [&](ClientConnection& client) { client.on_image(parts_for(client)); });
  }
  if (event.event.dark_frame) ++total_dark_frames_;
  images_.count(event.event.timestamp);
}

void NetworkLayer::process(const ClientPolicyFlags& event) {
  for_client(event.client_id,
             [&](ClientConnection& client) { client.on_policy(event.policy_flags, event.device_serial); });
}

void NetworkLayer::process(const ClientDeviceList& event) {
  for_client(event.client_id, [&](ClientConnection& client) { client.on_device_list(event.devices); });
}

void NetworkLayer::process(const ClientDeviceTemperature& event) {
  Message::Message message = BuildResponse(Message::ResponseTypeScope::DeviceTemperature);
  if (event.serial_number) message.set_device_serial(*event.serial_number);
  Message::DeviceTemperature& temperature = *message.mutable_response()->mutable_device_temperature();
  temperature.set_device_id(event.device_id);
  temperature.mutable_temperatures()->Add(event.temperatures.begin(), event.temperatures.end());
  const vek::net::SharedData envelope = Serialize(message);
  for (const uint32_t id : event.client_ids) {
    // This lookup is only for the log, since for_client skips a missing client without a word.
    if (!clients_.getConnection(id))
      ZELL_LOG(console, error, "No client ({}) exists for device temperature transmission", id);
    for_client(id, [&](ClientConnection& client) {
      if (!client.sendMessage(envelope))
        ZELL_LOG(console, error, "ERROR: Could not send device temperature to client with ID {}", id);
    });
  }
}

}  // namespace zell
