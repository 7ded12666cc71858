// The server's end of the conversation with one application.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "server/client_layer/IClientLayer.h"
#include "server/network_layer/ClientInbox.h"
#include "server/network_layer/ClientOutbox.h"
#include "server/network_layer/NetworkLayerEvent.h"
#include "wire/image_message/ImageMessage.h"
#include "wire/net/MessageObserver.h"
#include "wire/protocol/Enumerations.h"

namespace zell {

// The I/O thread only puts what arrives into the inbox. Everything else happens on the network layer's thread.
class ClientConnection : public vek::net::MessageObserver {
 public:
  ClientConnection(uint32_t client_id, std::shared_ptr<vek::net::Connection> connection, NetworkQueue& network_queue,
                   IClientLayer& client_layer);
  // Tells the client layer that the client has gone, if it had authenticated.
  ~ClientConnection() override;

  const std::shared_ptr<vek::net::Connection>& connection() const { return connection_; }

  void onMessage(const std::shared_ptr<vek::net::Connection>& connection, uint16_t type,
                 const vek::net::DataView& message) override;
  // Waits for the I/O thread, unless called there. What has been received stays.
  void stopReceiving();

  // Takes the oldest message out of the inbox and does what it asks for; false when there is none. Never throws.
  bool handleNextMessage();
  // For a client that has gone: the few things that it asked for just before still count.
  void handleRemainingMessages();

  // Whether calibrations reach this client in messages of their own. Others get them with the images.
  bool supportsCalibrationMessage() const { return calibration_messages_; }

  bool sendMessage(const vek::net::SharedData& envelope);
  // A frame, a motion sample or a pose: left out while the client is behind.
  void on_event(const vek::net::SharedData& envelope);
  void on_image(const ImageMessageParts& parts);
  void on_calib(const vek::net::SharedData& envelope);
  void on_policy(uint32_t policy_flags, const std::optional<std::string>& device_serial);
  void on_device_list(const std::vector<DeviceInfo>& devices);

 private:
  using Serial = std::optional<std::string>;

  void handleMessage(const std::string& bytes);
  void handleRequest(const Message::Request& request, const Serial& device_serial);
  void handleAuthenticateRequest(const Message::AuthenticateRequest& request);
  void handlePingRequest(const Message::Ping& ping);
  void handlePolicyRequest(const Message::Request& request, const Serial& device_serial);
  void handlePauseResumeRequest(Message::PauseResumeAction action);
  void handleDeviceSubscriptionRequest(const Message::Request& request);
  void handleDeviceHintsRequest(const Message::Request& request, const Serial& device_serial);
  void handleClassifierThresholdsRequest(const Message::ClassifierThresholds& thresholds, const Serial& device_serial);

  void ask(std::shared_ptr<ClientEventIn> event);  // the client layer
  void introduce(const Message::AuthenticateRequest& request);
  bool sendFlatBuffersMessage(const ImageMessageParts& parts);

  const uint32_t client_id_;
  const std::shared_ptr<vek::net::Connection> connection_;
  NetworkQueue& network_queue_;
  IClientLayer& client_layer_;
  bool receiving_ = true;
  ClientInbox inbox_;
  std::shared_ptr<const void> room_of_request_;  // of the one that is being handled
  ClientOutbox outbox_;

  bool authenticated_ = false;
  bool calibration_messages_ = false;
  Message::CoordinateOrigin origin_ = Message::CoordinateOriginScope::ZellLegacy;
};

}  // namespace zell
