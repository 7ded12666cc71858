// Turns the server's protocol messages into events of the application.
#pragma once

#include <vector>

#include "ZellC.h"
#include "wire/protocol/Enumerations.h"

namespace zell {

class ZellSession;

// Most messages set the session's event; others only change what the session knows. Texts and arrays of an event lie in
// the message itself, which stays until the next one is read. Only the polling thread uses it.
class EventReader {
 public:
  explicit EventReader(ZellSession& session) : session_(session) {}

  // Drops what is no whole message, and all but the welcome while the session isn't authenticated.
  void Read(const std::vector<uint8_t>& bytes);

 private:
  void HandleResponse(const Message::Response& response);
  void HandleEvent(const Message::Event& event);
  void HandleConfigResponse(const Message::Response& response);
  void HandleLogMessages(const Message::LogMessages& messages);
  void HandleDroppedFrame(const Message::DroppedFrame& frame);
  void HandlePointMapping(const Message::PointMapping& change);
  void HandleIMUReading(const Message::IMUReading& reading);
  ZellLogEvent to_log_event(const Message::LogMessage& message) const;

  ZellSession& session_;
  Message::Message message_;
  std::vector<ZellLogEvent> log_events_;
};

}  // namespace zell
