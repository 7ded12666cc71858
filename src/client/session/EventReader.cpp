#include "client/session/EventReader.h"

#include "client/session/ZellSession.h"
#include "wire/conversions/ZellCProtobuf.h"

namespace zell {

namespace {

ZellVariant to_variant(const Message::Value& value) {
  ZellVariant variant{};
  if (value.has_bool_value()) {
    variant.type = eZellValueType_Boolean;
    variant.value.boolean = value.bool_value();
  } else if (value.has_int32_value()) {
    variant.type = eZellValueType_Int32;
    variant.value.int32 = value.int32_value();
  } else if (value.has_float_value() || value.has_double_value()) {
    variant.type = eZellValueType_Float;
    variant.value.float32 = value.has_float_value() ? value.float_value() : static_cast<float>(value.double_value());
  } else if (value.has_string_value()) {
    variant.type = eZellValueType_String;
    variant.value.string = value.string_value().c_str();
  }
  return variant;
}

}  // namespace

void EventReader::Read(const std::vector<uint8_t>& bytes) {
  if (!message_.ParseFromArray(bytes.data(), static_cast<int>(bytes.size()))) return;
  const bool is_response = message_.type() == Message::MessageKindScope::Response;
  if (!session_.IsAuthenticated()) {
    if (is_response && message_.response().type() == Message::ResponseTypeScope::Authenticate) {
      session_.ParseAuthResp(message_.response());
    }
    return;
  }
  session_.event().device_id = session_.devices().GetId(message_.device_serial());
  if (is_response) HandleResponse(message_.response());
  if (message_.type() == Message::MessageKindScope::Event) HandleEvent(message_.event());
}

void EventReader::HandleResponse(const Message::Response& response) {
  using Type = Message::ResponseTypeScope;
  switch (response.type()) {
    case Type::ConfigChange:
      return session_.event().Set(
          eZellEventType_ConfigChange,
          ZellConfigChangeEvent{response.request_number(), response.config_change().keys_size() == 1});
    case Type::Config:
      return HandleConfigResponse(response);
    case Type::Policy:
      return session_.HandlePolicyFlags(response.policy_flags());
    case Type::Device:
      return session_.devices().Parse(response.devices(), response.extra_devices());
    case Type::Heartbeat:
      return session_.HandleHeartbeat(response.heartbeat());
    case Type::DeviceTemperature:
      return session_.devices().HandleTemperatures(
          response.device_temperature(),
          message_.has_device_serial() ? std::optional(session_.event().device_id) : std::nullopt);
    default:
      return;
  }
}

void EventReader::HandleEvent(const Message::Event& event) {
  using Type = Message::EventTypeScope;
  PolledEvent& polled = session_.event();
  switch (event.type()) {
    case Type::Frame:
      return session_.frames().StoreFrame(event.frame());
    case Type::Policy:
      return session_.SetPolicyFlags(nullptr, 0, 0);  // the answer tells what has changed
    case Type::Device:
      return session_.devices().Parse(event.devices(), event.extra_devices());
    case Type::Calibration:
      return session_.calibrations().HandleCalibration(event.calibration());
    case Type::LogMessage:
      return polled.Set(eZellEventType_LogEvent, to_log_event(event.log_message()));
    case Type::LogMessages:
      if (event.has_log_messages()) HandleLogMessages(event.log_messages());
      return;
    case Type::DroppedFrame:
      return HandleDroppedFrame(event.dropped_frame());
    case Type::PointMapping:
      if (event.has_point_mapping()) HandlePointMapping(event.point_mapping());
      return;
    case Type::HeadPose: {
      ZellHeadPoseEvent pose{};
      HeadPoseEvent_FromPB(event.head_pose(), pose);
      return polled.Set(eZellEventType_HeadPose, pose);
    }
    case Type::IMUReading:
      if (event.has_imu_reading()) HandleIMUReading(event.imu_reading());
      return;
    case Type::FiducialUpdate: {
      ZellFiducialPoseEvent pose{};
      FiducialEvent_FromPB(event.fiducial_update(), pose);
      return polled.Set(eZellEventType_Fiducial, pose);
    }
    default:
      return;
  }
}

void EventReader::HandleConfigResponse(const Message::Response& response) {
  ZellConfigResponseEvent answer{response.request_number(), {}};
  if (response.config().settings_size() > 0) answer.value = to_variant(response.config().settings(0).value());
  session_.event().Set(eZellEventType_ConfigResponse, answer);
}

ZellLogEvent EventReader::to_log_event(const Message::LogMessage& message) const {
  return {static_cast<uint32_t>(message.severity()), session_.clock().Apply(message.timestamp()),
          message.text().c_str()};
}

void EventReader::HandleLogMessages(const Message::LogMessages& messages) {
  log_events_.clear();
  for (const Message::LogMessage& message : messages.messages()) log_events_.push_back(to_log_event(message));
  session_.event().Set(eZellEventType_LogEvents,
                       ZellLogEvents{static_cast<uint32_t>(log_events_.size()), log_events_.data()});
}

void EventReader::HandleDroppedFrame(const Message::DroppedFrame& frame) {
  session_.event().Set(eZellEventType_DroppedFrame, ZellDroppedFrameEvent{static_cast<int64_t>(frame.frame_id()),
                                                                          static_cast<uint32_t>(frame.stage())});
}

void EventReader::HandlePointMapping(const Message::PointMapping& change) {
  ZellPointMappingChangeEvent event{};
  if (session_.point_mapping().Update(change, session_.clock(), event)) {
    session_.event().Set(eZellEventType_PointMappingChange, event);
  }
}

void EventReader::HandleIMUReading(const Message::IMUReading& reading) {
  ZellIMUEvent event{};
  IMUEvent_FromPB(reading, event);
  event.timestamp = session_.clock().Apply(event.timestamp);
  session_.event().Set(eZellEventType_IMU, event);
}

}  // namespace zell
