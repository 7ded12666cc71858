#include "server/network_layer/ClientConnection.h"

#include <google/protobuf/arena.h>

#include <array>
#include <utility>

#include "foundation/log/Logger.h"
#include "foundation/system/Clock.h"
#include "server/network_layer/EventMessages.h"
#include "wire/protocol/FrameTypes.h"

using namespace zell::Message;

namespace zell {

using vek::net::SharedData;

ClientConnection::ClientConnection(uint32_t client_id, std::shared_ptr<vek::net::Connection> connection,
                                   NetworkQueue& network_queue, IClientLayer& client_layer)
    : client_id_(client_id),
      connection_(std::move(connection)),
      network_queue_(network_queue),
      client_layer_(client_layer),
      outbox_(connection_) {
  connection_->addMessageObserver(EnvelopeFrame, this);
}

ClientConnection::~ClientConnection() {
  stopReceiving();
  if (authenticated_) client_layer_.push_event(std::make_shared<ClientDisconnected>(client_id_));
}

// --- Receiving

void ClientConnection::stopReceiving() {
  if (std::exchange(receiving_, false)) connection_->removeMessageObserver(EnvelopeFrame, this);
}

void ClientConnection::onMessage(const std::shared_ptr<vek::net::Connection>& connection, uint16_t,
                                 const vek::net::DataView& message) {
  if (message.size > ClientInbox::kLargestMessage) {
    ZELL_LOG(server, warning, "Refused a message of {} bytes from client {}", message.size, client_id_);
    return;
  }
  const auto added = inbox_.add(message);
  if (added == ClientInbox::Added::kFirst) {
    network_queue_.push(std::make_shared<kr::NetworkLayerEvent>(client_id_));
    client_layer_.wake();  // the thread that reads the queue waits for an event
  } else if (added == ClientInbox::Added::kRefused) {
    ZELL_LOG(server, warning, "Disconnecting client {}, which asks for more than can be answered", client_id_);
    inbox_.clear();
    connection->close();
  }
}

bool ClientConnection::handleNextMessage() try {
  auto next = inbox_.take();
  if (!next) return false;
  // Behind the messages of all other clients.
  if (next->more) network_queue_.push(std::make_shared<kr::NetworkLayerEvent>(client_id_));
  room_of_request_ = std::move(next->message.room);
  handleMessage(next->message.bytes);
  room_of_request_.reset();
  return true;
} catch (const std::exception& error) {
  ZELL_LOG(server, error, "A request of client {} failed: {}", client_id_, error.what());
  return true;
}

void ClientConnection::handleRemainingMessages() {
  constexpr int most = 16;  // more would keep the others waiting
  for (int i = 0; i < most && handleNextMessage(); ++i) {
  }
}

void ClientConnection::handleMessage(const std::string& bytes) {
  if (bytes.empty()) {
    ZELL_LOG(server, warning, "Received a null message");
    return;
  }
  // The many small parts of a hostile message cost next to nothing in memory that is taken once and for all.
  constexpr size_t memory_size = 4 << 20;
  thread_local const auto memory = std::make_unique_for_overwrite<char[]>(memory_size);
  google::protobuf::Arena arena(memory.get(), memory_size);
  auto& message = *google::protobuf::Arena::CreateMessage<Message::Message>(&arena);
  // Asked for separately, since a full parse writes to the standard error what is missing.
  if (!message.ParsePartialFromString(bytes) || !message.IsInitialized()) {
    ZELL_LOG(server, warning, "Unable to parse message");
    return;
  }
  ZELL_LOG(server, debug, "Client ID: {}", client_id_);
  ZELL_LOG(server, debug, "Read request: {}, size: {}", static_cast<int>(EnvelopeFrame), bytes.size());
  if (message.type() != MessageKindScope::Request) return;
  handleRequest(message.request(), message.has_device_serial() ? Serial(message.device_serial()) : std::nullopt);
}

void ClientConnection::handleRequest(const Request& request, const Serial& device_serial) {
  const bool only_for_answer =
      request.type() == RequestTypeScope::Authenticate || request.type() == RequestTypeScope::Ping;
  if (only_for_answer && !connection_->isConnected()) return;
  switch (request.type()) {
    case RequestTypeScope::Authenticate:
      return handleAuthenticateRequest(request.authenticate());
    case RequestTypeScope::Ping:
      return handlePingRequest(request.ping());
    case RequestTypeScope::Policy:
      return handlePolicyRequest(request, device_serial);
    case RequestTypeScope::Device:
      return ask(std::make_shared<DeviceListQuery>(client_id_));
    case RequestTypeScope::Pipeline:
      return handlePauseResumeRequest(request.pipeline_action());
    case RequestTypeScope::SubscribedEvents:
      return handleDeviceSubscriptionRequest(request);
    case RequestTypeScope::DeviceHints:
      return handleDeviceHintsRequest(request, device_serial);
    case RequestTypeScope::ClassifierThresholds:
      return handleClassifierThresholdsRequest(request.classifier_thresholds(), device_serial);
    default:
      ZELL_LOG(console, info, "Discarding message type {}", static_cast<int>(request.type()));
  }
}

// The request takes up the client's room until the client layer has handled the event, too.
void ClientConnection::ask(std::shared_ptr<ClientEventIn> event) {
  ClientEventIn* const address = event.get();
  client_layer_.push_event({address, [event = std::move(event), room = room_of_request_](ClientEventIn*) {}});
}

void ClientConnection::handlePingRequest(const Ping& ping) {
  Message::Message answer = BuildResponse(ResponseTypeScope::Heartbeat);
  Heartbeat& heartbeat = *answer.mutable_response()->mutable_heartbeat();
  heartbeat.set_server_time(ZellClockNow());
  *heartbeat.mutable_ping() = ping;
  sendMessage(Serialize(answer));
}

void ClientConnection::handlePolicyRequest(const Request& request, const Serial& device_serial) {
  if (!request.has_policy_set() || !request.has_policy_clear()) {
    const auto event = std::make_shared<LegacyPolicyFlagUpdate>(client_id_);
    event->policy_flags = request.policy_flags();
    ZELL_LOG(console, info, "LegacyPolicyFlagUpdate, client id: {}, policy: {}", client_id_, event->policy_flags);
    return ask(event);
  }
  const auto event = std::make_shared<PolicyFlagUpdate>(client_id_);
  event->set_flags = request.policy_set();
  event->clear_flags = request.policy_clear();
  event->device_serial = device_serial;
  constexpr uint32_t tracking_mode_flags = 0x4 | 0x100;
  if ((event->set_flags | event->clear_flags) & tracking_mode_flags)
    ZELL_LOG(console, info, "PolicyFlagUpdate (tracking mode), client id: {}, set: {}, clear: {}", client_id_,
             event->set_flags, event->clear_flags);
  ask(event);
}

void ClientConnection::handlePauseResumeRequest(PauseResumeAction action) {
  const auto event = std::make_shared<PauseUpdate>(client_id_);
  event->paused = action == PauseResumeActionScope::Pause;
  ask(event);
}

void ClientConnection::handleDeviceSubscriptionRequest(const Request& request) {
  const auto event = std::make_shared<DeviceSubscriptions>(client_id_);
  event->serial_numbers.assign(request.subscribed_devices().begin(), request.subscribed_devices().end());
  ask(event);
}

void ClientConnection::handleDeviceHintsRequest(const Request& request, const Serial& device_serial) {
  const auto event = std::make_shared<DeviceHintsUpdate>(client_id_);
  event->device_serial = device_serial;
  event->hints.assign(request.device_hints().begin(), request.device_hints().end());
  ask(event);
}

void ClientConnection::handleClassifierThresholdsRequest(const Message::ClassifierThresholds& thresholds,
                                                         const Serial& device_serial) {
  const auto event = std::make_shared<ClassifierThresholdsUpdate>(client_id_);
  event->device_serial = device_serial;
  event->thresholds = {thresholds.init_threshold(), thresholds.kill_threshold()};
  ask(event);
}

// --- Sending

bool ClientConnection::sendMessage(const SharedData& envelope) {
  return outbox_.send(std::array{vek::net::SharedFrame{EnvelopeFrame, envelope}});
}

void ClientConnection::on_event(const SharedData& envelope) {
  if (outbox_.is_behind()) return;
  if (!sendMessage(envelope)) ZELL_LOG(server, error, "Failed to send message to tcp client.");
}

void ClientConnection::on_image(const ImageMessageParts& parts) {
  if (outbox_.is_behind()) return;
  if (!sendFlatBuffersMessage(parts)) ZELL_LOG(server, error, "Failed to send message to tcp client.");
}

void ClientConnection::on_calib(const SharedData& envelope) {
  if (!calibration_messages_) return;
  if (!sendMessage(envelope)) ZELL_LOG(server, error, "Failed to send calib message to tcp client.");
}

void ClientConnection::on_policy(uint32_t policy_flags, const std::optional<std::string>& device_serial) {
  Message::Message message = BuildResponse(ResponseTypeScope::Policy);
  message.mutable_response()->set_policy_flags(policy_flags);
  if (device_serial) message.set_device_serial(*device_serial);
  if (!sendMessage(Serialize(message))) ZELL_LOG(server, error, "Failed to send message to tcp client.");
}

void ClientConnection::on_device_list(const std::vector<DeviceInfo>& devices) {
  const Message::Message message = BuildDeviceListEvent(devices, calibration_messages_);
  if (!sendMessage(Serialize(message))) ZELL_LOG(server, error, "Failed to send message to tcp client.");
}

bool ClientConnection::sendFlatBuffersMessage(const ImageMessageParts& parts) {
  std::vector<vek::net::SharedFrame> frames;
  for (const SharedData& part : parts) frames.push_back({ImagePartFrame, part});
  frames.back().type = LastImagePartFrame;
  frames.push_back({LastImagePartFrame, {}});
  return outbox_.send(frames);
}

}  // namespace zell
