#include "client/session/ZellSession.h"

#include <random>

#include "client/ApiException.h"
#include "client/clocks/ClockArithmetic.h"
#include "client/session/ZellConnection.h"
#include "foundation/log/Logger.h"
#include "foundation/paths/Directories.h"
#include "foundation/system/Clock.h"
#include "foundation/system/Version.h"
#include "wire/image_message/ImageMessage.h"

namespace zell {

using namespace std::chrono_literals;

namespace {

constexpr auto kPingInterval = 1s;
constexpr uint32_t kDefaultFutureLimit = 300'000;  // microseconds

uint32_t read_future_limit() {
  std::ifstream file = OpenHandTrackerConfig();
  JsonValue settings;
  JsonValue::Read(file, settings);
  const JsonValue* limit = settings.Find("future_nearest_frame_limit");
  return limit ? limit->AsUInt32() : kDefaultFutureLimit;
}

std::string required_text(const char* text) {
  if (!text) throw std::logic_error("A text is missing");
  return text;
}

void set_value(Message::Value& message, const ZellVariant& value) {
  switch (value.type) {
    case eZellValueType_Boolean:
      return message.set_bool_value(value.value.boolean);
    case eZellValueType_Int32:
      return message.set_int32_value(value.value.int32);
    case eZellValueType_Float:
      return message.set_float_value(value.value.float32);
    case eZellValueType_String:
      return message.set_string_value(required_text(value.value.string));
    default:  // an empty value
      return;
  }
}

}  // namespace

ZellSession::ZellSession(const std::shared_ptr<ZellConnection>& connection, std::shared_ptr<glue::IPCEndPoint> endpoint)
    : connection_(connection),
      endpoint_(std::move(endpoint)),
      requested_origin_(connection->coordinate_origin()),
      next_ping_(std::chrono::steady_clock::now()),
      frames_(*this, read_future_limit()) {}

ZellSession::~ZellSession() {
  queue_.Abort(true);
}

// --- Connecting

bool ZellSession::Authenticate(uint32_t capabilities, const std::string& metadata) {
  Message::Message message;
  message.set_type(Message::MessageKindScope::Request);
  Message::Request& request = *message.mutable_request();
  request.set_type(Message::RequestTypeScope::Authenticate);
  request.set_request_number(next_request_id_++);

  Message::AuthenticateRequest& client = *request.mutable_authenticate();
  client.set_constant_1(9999);
  client.set_constant_2(111);
  client.set_client_name("zell_client");
  client.set_app_name(program_invocation_short_name);
  client.set_protocol_version(protocol_version);
  client.set_software_version(software_version);
  std::random_device random;
  client.set_session_number(uint64_t{random()} << 32 | random());
  client.set_capabilities(capabilities);
  client.mutable_ping()->set_client_time(ZellClockNow());
  if (!metadata.empty()) client.set_metadata(metadata);
  if (Message::CoordinateOriginScope::CoordinateOrigin_IsValid(static_cast<int>(requested_origin_))) {
    client.set_origin(static_cast<Message::CoordinateOrigin>(requested_origin_));
  } else {
    ZELL_LOG(zellc, warning, "Unknown coordinate origin {}, the device centre stands in", requested_origin_);
  }

  next_ping_ = std::chrono::steady_clock::now() + kPingInterval;
  try {
    WriteMessage(message);
    return true;
  } catch (const api_exception&) {
    return false;
  }
}

void ZellSession::ParseAuthResp(const Message::Response& response) {
  const Message::AuthenticateResponse& answer = response.authenticate();
  if (answer.client_id() == 0) throw api_exception(eZellResult_NoConnectionId);
  if (const auto connection = this->connection()) {
    connection->SetServerVersions(answer.software_version(), answer.protocol_version());
  }
  if (response.status() != Message::ResponseStatusScope::Success) refuse(answer);

  connection_id_ = answer.client_id();
  if (answer.has_heartbeat()) HandleHeartbeat(answer.heartbeat());
  event_.Set(eZellEventType_Connection, ZellConnectionEvent{answer.connection_flags()});
  try {
    if (policy_flags_ & eZellPolicyFlag_Images) SetPolicyFlags(nullptr, eZellPolicyFlag_Images, 0);
    WriteMessage(new_request(Message::RequestTypeScope::Device));
  } catch (const api_exception&) {
    // The next poll reports that the connection is lost.
  }
}

void ZellSession::refuse(const Message::AuthenticateResponse& answer) {
  refused_ = true;
  refusal_ = "The authentication failed. Client and server protocol versions are not compatible. \n";
  refusal_ += "Server protocol version:" + answer.protocol_version() + "\n";
  refusal_ += std::string("Client protocol version:") + protocol_version;
  ZELL_LOG(zellc, error, "{}", refusal_);
  queue_.Post([this] {
    event_.Set(eZellEventType_LogEvent, ZellLogEvent{1, SteadyNanoseconds() / 1'000'000, refusal_.c_str()});
  });
  endpoint_->close();
  throw api_exception(eZellResult_ProtocolError);
}

void ZellSession::Close() {
  if (open_.exchange(false)) endpoint_->close();
}

// The server's answer left about half way through the round trip of the ping that it answers.
void ZellSession::HandleHeartbeat(const Message::Heartbeat& heartbeat) {
  if (!heartbeat.has_ping()) return;
  const int64_t round_trip = TimeBetween(heartbeat.ping().client_time(), receive_time_);
  clock_.Update(receive_time_, TimeAfter(heartbeat.server_time(), round_trip / 2));
}

void ZellSession::send_ping_when_due() {
  const TimePoint now = std::chrono::steady_clock::now();
  if (!IsAuthenticated() || IsDisconnected() || now < next_ping_) return;
  next_ping_ += kPingInterval;
  if (next_ping_ < now) next_ping_ = now + kPingInterval;  // no burst after a long time without a poll
  try {
    Message::Message message = new_request(Message::RequestTypeScope::Ping);
    message.mutable_request()->mutable_ping()->set_client_time(ZellClockNow());
    WriteMessage(message);
  } catch (const api_exception&) {
    // Reported as for every request, behind what had arrived before.
  }
}

void ZellSession::lose_connection() {
  event_.device_id = 0;
  event_.Set(eZellEventType_ConnectionLost, ZellConnectionLostEvent{});
}

// --- Polling

bool ZellSession::PollEvent(TimePoint deadline) {
  event_.Clear();
  if (image_.IsFinished()) image_.Release();
  send_ping_when_due();
  do {
    RunNextCall();
    if (event_.IsSet()) return true;
    HandleRecvMessage(queue_.HasReady() ? TimePoint() : deadline);
    if (event_.type() == eZellEventType_Image) endpoint_->dropStaleMessages();
    if (event_.IsSet()) return true;
    // In this order: what arrived before the connection was lost is handled first.
    if (IsDisconnected() && !queue_.HasReady() &&
        endpoint_->waitForMessage(TimePoint()).kind == glue::ReceivedKind::kNone) {
      if (IsAuthenticated()) lose_connection();
      return event_.IsSet();
    }
  } while (std::chrono::steady_clock::now() < deadline);
  RunNextCall();
  return event_.IsSet();
}

void ZellSession::RunNextCall() {
  event_.device_id = 0;
  queue_.RunNext();
}

void ZellSession::HandleRecvMessage(TimePoint deadline) {
  const glue::MessageHeader header = endpoint_->waitForMessage(deadline);
  if (header.kind == glue::ReceivedKind::kNone) return;
  receive_time_ = header.clock_stamp;
  endpoint_->receive(incoming_);
  if (header.kind == glue::ReceivedKind::kProtocol) {
    reader_.Read(incoming_);
  } else if (header.final) {
    HandleLastImagePart();
  } else {
    const auto connection = this->connection();
    if (!connection) throw api_exception(eZellResult_NotConnected);
    image_.AddPart(incoming_, connection->allocator());
  }
}

void ZellSession::HandleLastImagePart() {
  if (incoming_.empty() && image_.parts().empty()) return;  // the server ends each image with an empty one
  image_.Finish();
  if (!IsAuthenticated() || incoming_.empty()) return;
  const FlatBuffers::Message* message = VerifyImageMessage(incoming_);
  if (!message) return;
  const FlatBuffers::Event* event = message->event();
  if (!event) throw api_exception(eZellResult_ProtocolError);
  event_.device_id = message->device_serial() ? devices_.GetId(message->device_serial()->string_view()) : 0;
  if (event->type() != image_event_type) return;
  if (!event->image_frame()) throw api_exception(eZellResult_ProtocolError);
  calibrations_.HandleImage(*event->image_frame(), image_.parts());
}

void ZellSession::HandlePolicyFlags(uint32_t flags) {
  event_.Set(eZellEventType_Policy, ZellPolicyEvent{0, flags});
  policy_flags_ = flags;
  const DeviceReference device = devices_.FindDevice(event_.device_id);
  if (!device) return;
  device->policy_flags = flags;
  // A client that knows several devices also gets answers about none in particular. They tell the mode of the primary
  // one only for want of anything better.
  const std::shared_ptr<ZellConnection> connection = this->connection();
  if (event_.device_id == 0 && connection && connection->IsMultiDeviceAware() &&
      device->tracking_mode != eZellTrackingMode_Unknown)
    return;
  const uint32_t mode = flags & eZellPolicyFlag_ScreenTopTracking     ? eZellTrackingMode_ScreenTop
                        : flags & eZellPolicyFlag_HeadMountedTracking ? eZellTrackingMode_HMD
                                                                      : eZellTrackingMode_Desktop;
  if (mode == device->tracking_mode) return;
  queue_.Post([this, device, mode] {
    device->tracking_mode = mode;
    event_.device_id = device->id;
    event_.Set(eZellEventType_TrackingMode, ZellTrackingModeEvent{0, mode});
  });
}

// --- Requests

Message::Message ZellSession::new_request(RequestType type, const ZellDevice* device) {
  if (!IsAuthenticated()) throw api_exception(eZellResult_NotAuthenticated);
  Message::Message message;
  message.set_type(Message::MessageKindScope::Request);
  if (device) message.set_device_serial(device->serial);
  Message::Request& request = *message.mutable_request();
  request.set_type(type);
  request.set_client_id(connection_id_);
  request.set_request_number(next_request_id_++);
  return message;
}

void ZellSession::WriteMessage(const Message::Message& message) {
  const MutexLock lock(send_mutex_);
  write_locked(message);
}

void ZellSession::write_locked(const Message::Message& message) {
  message.SerializePartialToString(&outgoing_);
  if (open_ && endpoint_->send(outgoing_.data(), outgoing_.size())) return;
  queue_.Post([this] {
    // A lost connection is reported when all that had arrived is handled.
    if (IsAuthenticated() && !IsDisconnected()) lose_connection();
  });
  throw api_exception(eZellResult_WriteFailed);
}

void ZellSession::SetPolicyFlags(const ZellDevice* device, uint32_t set, uint32_t clear) {
  uint32_t flags = policy_flags_;
  while (!policy_flags_.compare_exchange_weak(flags, (flags & ~clear) | set)) {
  }
  Message::Message message = new_request(Message::RequestTypeScope::Policy, device);
  message.mutable_request()->set_policy_flags((flags & ~clear) | set);
  message.mutable_request()->set_policy_set(set);
  message.mutable_request()->set_policy_clear(clear);
  WriteMessage(message);
}

void ZellSession::SetDeviceHints(const ZellDevice* device, const char* const* hints) {
  Message::Message message = new_request(Message::RequestTypeScope::DeviceHints, device);
  for (; *hints; ++hints) message.mutable_request()->add_device_hints(*hints);
  WriteMessage(message);
}

void ZellSession::SetClassifierThresholds(const ZellDevice* device, float acquire, float release) {
  Message::Message message = new_request(Message::RequestTypeScope::ClassifierThresholds, device);
  message.mutable_request()->mutable_classifier_thresholds()->set_init_threshold(acquire);
  message.mutable_request()->mutable_classifier_thresholds()->set_kill_threshold(release);
  WriteMessage(message);
}

void ZellSession::SetPause(bool pause) {
  if (!(policy_flags_ & eZellPolicyFlag_AllowPauseResume)) throw api_exception(eZellResult_InvalidArgument);
  Message::Message message;
  message.set_type(Message::MessageKindScope::Request);
  message.mutable_request()->set_type(Message::RequestTypeScope::Pipeline);
  message.mutable_request()->set_pipeline_action(pause ? Message::PauseResumeActionScope::Pause
                                                       : Message::PauseResumeActionScope::Resume);
  WriteMessage(message);
}

uint32_t ZellSession::RequestConfigValue(const std::string& key) {
  Message::Message message = new_request(Message::RequestTypeScope::Config);
  message.mutable_request()->mutable_config()->add_keys(key);
  WriteMessage(message);
  return message.request().request_number();
}

uint32_t ZellSession::SaveConfigValue(const std::string& key, const ZellVariant& value) {
  Message::Message message = new_request(Message::RequestTypeScope::ConfigChange);
  Message::KeyValue& setting = *message.mutable_request()->mutable_config_change()->add_settings();
  setting.set_key(key);
  set_value(*setting.mutable_value(), value);
  WriteMessage(message);
  return message.request().request_number();
}

void ZellSession::TelemetryProfiling(const ZellTelemetryRecord& record) {
  Message::Message message = new_request(Message::RequestTypeScope::TelemetryProfiling);
  Message::TelemetryData& data = *message.mutable_request()->mutable_telemetry();
  data.set_member_1(record.member_1);
  data.set_member_2(record.member_2);
  data.set_member_3(record.member_3);
  data.set_member_4(record.member_4);
  data.set_member_5(required_text(record.member_5));
  data.set_member_6(record.member_6);
  data.set_member_7(required_text(record.member_7));
  WriteMessage(message);
}

void ZellSession::UpdateSubscriptions(const std::string& serial, bool subscribe, bool clear_first) {
  Message::Message message = new_request(Message::RequestTypeScope::SubscribedEvents);
  const MutexLock lock(send_mutex_);  // the set that is sent last must be the newest
  for (const std::string& subscribed : devices_.ChangeSubscriptions(serial, subscribe, clear_first)) {
    message.mutable_request()->add_subscribed_devices(subscribed);
  }
  try {
    write_locked(message);
  } catch (const api_exception&) {
    throw api_exception(eZellResult_NotAvailable);
  }
}

void ZellSession::SetPrimaryDevice(const std::string& serial, bool unsubscribe_others) {
  devices_.SetPrimaryDevice(serial);
  UpdateSubscriptions(serial, true, unsubscribe_others);
}

void ZellSession::RequestTrackingMode(const ZellDevice* device) {
  const DeviceReference known = devices_.FindDevice(devices_.GetIdOrPrimary(device));
  if (known) known->tracking_mode = eZellTrackingMode_Unknown;
  SetPolicyFlags(device ? device : known.get(), 0, 0);  // the server answers with the present ones
}

}  // namespace zell
