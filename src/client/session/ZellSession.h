// The conversation with the server over one established connection.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include "client/clocks/TimestampCorrection.h"
#include "client/images/ImageReceiver.h"
#include "client/session/DeviceCalibrations.h"
#include "client/session/DeviceTable.h"
#include "client/session/DispatchQueue.h"
#include "client/session/EventReader.h"
#include "client/session/FrameStores.h"
#include "client/session/PointMappingStore.h"
#include "client/session/PolledEvent.h"
#include "client/transport/IPCEndPoint.h"
#include "foundation/threads/Mutex.h"
#include "wire/protocol/Enumerations.h"

namespace zell {

class ZellConnection;

// Owns all that is known about the server: the devices, their calibrations and frames, the mapped points, the server's
// clock and the policies in force. A new connection to the server begins with a new session.
//
// The polling thread reads messages and runs the queued calls; requests may come from any thread. A request throws
// eZellResult_NotAuthenticated before the server has welcomed the client and eZellResult_WriteFailed when it can't be
// sent; the next poll then reports the lost connection.
class ZellSession {
 public:
  using TimePoint = std::chrono::steady_clock::time_point;

  ZellSession(const std::shared_ptr<ZellConnection>& connection, std::shared_ptr<glue::IPCEndPoint> endpoint);
  ~ZellSession();

  void SetInitialPolicyFlags(uint32_t flags) { policy_flags_ = flags; }
  // False when the request couldn't be sent. The answer comes with a poll.
  bool Authenticate(uint32_t capabilities, const std::string& metadata);
  void Close();  // later requests fail

  bool IsAuthenticated() const { return connection_id_ != 0; }
  bool IsRefused() const { return refused_; }  // the server speaks another version: this session comes to nothing
  bool IsDisconnected() const { return endpoint_->isDisconnected(); }

  // Handles messages until one gives an event. False when the time is over or there will be no event.
  bool PollEvent(TimePoint deadline);

  // --- Requests. Those that are answered by an event give the id that it will have.

  // A null device means no particular one.
  void SetPolicyFlags(const ZellDevice* device, uint32_t set, uint32_t clear);  // changes them also when it throws
  void SetDeviceHints(const ZellDevice* device, const char* const* hints);      // up to a null text
  void SetClassifierThresholds(const ZellDevice* device, float acquire, float release);
  void SetPause(bool pause);  // throws eZellResult_InvalidArgument unless the policies allow it
  uint32_t RequestConfigValue(const std::string& key);
  uint32_t SaveConfigValue(const std::string& key, const ZellVariant& value);
  void TelemetryProfiling(const ZellTelemetryRecord& record);

  // The server's set of subscriptions becomes that of the device table after this change. Throws
  // eZellResult_NotAvailable when it can't be sent.
  void UpdateSubscriptions(const std::string& serial, bool subscribe, bool clear_first) ZELL_EXCLUDES(send_mutex_);
  // Throws eZellResult_UnknownDevice.
  void SetPrimaryDevice(const std::string& serial, bool unsubscribe_others);

  // The answer tells the device's tracking mode, changed or not. Null means the primary device.
  void RequestTrackingMode(const ZellDevice* device);

  // --- For the parts of the session

  std::shared_ptr<ZellConnection> connection() const { return connection_.lock(); }  // null when it is gone
  uint32_t requested_origin() const { return requested_origin_; }                    // an eZellCoordinateOrigin
  uint32_t policy_flags() const { return policy_flags_; }                            // in force for the session

  // Polling thread only. A queued call may set the event; each runs in a poll of its own if it does.
  PolledEvent& event() { return event_; }
  DispatchQueue& queue() { return queue_; }

  const TimestampCorrection& clock() const { return clock_; }
  DeviceTable& devices() { return devices_; }
  DeviceCalibrations& calibrations() { return calibrations_; }
  FrameStores& frames() { return frames_; }
  PointMappingStore& point_mapping() { return point_mapping_; }

  // --- For the reader of messages, on the polling thread

  void ParseAuthResp(const Message::Response& response);  // throws when the server refuses the client
  void HandleHeartbeat(const Message::Heartbeat& heartbeat);
  void HandlePolicyFlags(uint32_t flags);  // the server's answer about the event's device

 private:
  using RequestType = Message::RequestType;

  void HandleRecvMessage(TimePoint deadline);
  void HandleLastImagePart();
  void RunNextCall();

  Message::Message new_request(RequestType type, const ZellDevice* device = nullptr);  // for an authenticated session
  void WriteMessage(const Message::Message& message) ZELL_EXCLUDES(send_mutex_);
  void write_locked(const Message::Message& message) ZELL_REQUIRES(send_mutex_);
  void send_ping_when_due();
  [[noreturn]] void refuse(const Message::AuthenticateResponse& answer);
  void lose_connection();

  const std::weak_ptr<ZellConnection> connection_;
  const std::shared_ptr<glue::IPCEndPoint> endpoint_;
  const uint32_t requested_origin_;
  std::atomic<uint32_t> connection_id_{0};  // given by the server
  std::atomic<uint32_t> policy_flags_{0};
  std::atomic<uint32_t> next_request_id_{1};
  std::atomic<bool> open_{true};

  Mutex send_mutex_;  // messages go out whole and in order; taken before the locks of the device table
  std::string outgoing_ ZELL_GUARDED_BY(send_mutex_);

  // Polling thread only, once the session is authenticated.
  PolledEvent event_;
  std::vector<uint8_t> incoming_;
  int64_t receive_time_ = 0;  // library clock, of the message being handled
  TimePoint next_ping_;
  ImageReceiver image_;
  std::string refusal_;  // the text of the event about it
  bool refused_ = false;

  TimestampCorrection clock_;
  DeviceTable devices_{*this};
  DeviceCalibrations calibrations_{*this};
  FrameStores frames_;
  PointMappingStore point_mapping_;
  EventReader reader_{*this};
  DispatchQueue queue_;  // its calls use everything above
};

}  // namespace zell
