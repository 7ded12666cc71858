/*
 * Turns events and device descriptions into protobuf messages, and messages and camera images into
 * shared bytes for sending. The event builders start from new_event, which sets kind and type, and
 * fill the one part that belongs to that type. The caller can still add to the message, such as a
 * device serial, before Serialize fixes its bytes. Images don't pass through protobuf:
 * MakeCameraImages only points into the pixels and tables and shares their ownership.
 */
#include "server/network_layer/EventMessages.h"

#include "foundation/system/Clock.h"
#include "wire/conversions/GeometryProtobuf.h"
#include "wire/conversions/ZellCProtobuf.h"

using namespace zell::Message;

namespace {

// The builders call mutable_event again on the result. That returns the event made here, with its
// type, and not a fresh one.
Message new_event(EventType type) {
  Message message;
  message.set_type(MessageKindScope::Event);
  message.mutable_event()->set_type(type);
  return message;
}

void fill_device(Device& message, const zell::DeviceInfo& device) {
  // Taken when the entry is filled, so the devices of one list can differ slightly in it.
  message.set_timestamp(zell::SteadyNanoseconds());
  message.set_serial_number(device.serial_number);
  message.set_info_1(device.info[0]);
  message.set_info_2(device.info[1]);
  message.set_info_3(device.info[2]);
  message.set_status_bit_2(false);
  message.set_product_id(device.product_id);
  message.set_tracking_active(device.tracking);
  message.set_baseline(static_cast<float>(device.baseline_um / 1000));  // whole millimetres
  message.set_status_bit_3(false);
  message.set_status_unread(false);
  // The mutable_ calls must stay behind this condition, since calling them is enough to make the
  // fields present. Without a transform the client then finds neither translation nor rotation.
  if (const auto& transform = device.client_device_transform)
    TransformToPB(*message.mutable_transform_translation(), *message.mutable_transform_rotation(), *transform);
  message.set_camera_count(device.camera_count);
  message.set_transform_available(device.has_device_transform);
}

// A device that was closed while it was set up has no calibration.
void fill_calibration(Device& message, const zell::DeviceInfo& device) {
  // The image size and the cameras' places are left out along with the calibration.
  if (!device.calibration) return;
  Calibration_ToPB(*message.mutable_calibration(), *device.calibration);
  message.set_image_width(static_cast<uint32_t>(device.image_width));
  message.set_image_height(static_cast<uint32_t>(device.image_height));
  // Returns before mutable_extrinsics, which would put an empty but present field into the
  // message.
  if (!device.client_camera_extrinsics) return;
  Extrinsics& extrinsics = *message.mutable_extrinsics();
  // The entries carry no camera number, so their order is what tells the cameras apart.
  for (const zell::Matrix4f& pose : *device.client_camera_extrinsics) {
    Extrinsic& camera = *extrinsics.add_cameras();
    TransformToPB(*camera.mutable_translation(), *camera.mutable_rotation(), pose);
  }
}

}  // namespace

Message BuildFrameEvent(const zell::TrackingEvent& event) {
  Message message = new_event(EventTypeScope::Frame);
  TrackingEvent_ToPB(*message.mutable_event()->mutable_frame(), event.hands, event.device_fps);
  return message;
}

Message BuildCalibrationEvent(const zell::CalibEvent& event) {
  Message message = new_event(EventTypeScope::Calibration);
  // The calibration is dereferenced at once, so the event must have one.
  Calibration_ToPB(*message.mutable_event()->mutable_calibration(), *event.calibration);
  return message;
}

Message BuildIMUReadingEvent(const zell::IMUEvent& event) {
  Message message = new_event(EventTypeScope::IMUReading);
  IMUReading& reading = *message.mutable_event()->mutable_imu_reading();
  reading.set_timestamp(event.sample.timestamp);
  reading.set_device_timestamp(event.sample.timestamp_2);
  Vector_ToPB(*reading.mutable_accelerometer(), event.sample.accelerometer);
  Vector_ToPB(*reading.mutable_gyroscope(), event.sample.gyroscope);
  reading.set_temperature(event.sample.temperature);
  return message;
}

Message BuildHeadPoseEvent(const zell::HeadPoseEvent& event) {
  Message message = new_event(EventTypeScope::HeadPose);
  HeadPose& pose = *message.mutable_event()->mutable_head_pose();
  Vector_ToPB(*pose.mutable_position(), event.head_pose.position);
  Quaternion_ToPB(*pose.mutable_orientation(), event.head_pose.orientation);
  Vector_ToPB(*pose.mutable_extra_vector_1(), event.head_pose.vector_4);
  Vector_ToPB(*pose.mutable_extra_vector_2(), event.head_pose.vector_5);
  return message;
}

Message BuildFiducialUpdateEvent(const kr::fiducial::Data& marker) {
  Message message = new_event(EventTypeScope::FiducialUpdate);
  FiducialUpdate& update = *message.mutable_event()->mutable_fiducial_update();
  update.set_tag_id(marker.id);
  update.set_timestamp(marker.timestamp);
  update.set_pose_error(marker.error);
  VectorD& position = *update.mutable_position();
  position.set_x(marker.position.x);
  position.set_y(marker.position.y);
  position.set_z(marker.position.z);
  Quaternion_ToPB(*update.mutable_orientation(), marker.rotation);
  return message;
}

namespace zell {

Message::Message BuildDeviceListEvent(const std::vector<DeviceInfo>& devices, bool with_calibrations) {
  Message::Message message = new_event(EventTypeScope::Device);
  // Creates the list even when there are no devices, so the client gets an empty list and not a
  // missing one.
  DeviceList& list = *message.mutable_event()->mutable_devices();
  for (const DeviceInfo& device : devices) {
    Device& entry = *list.add_devices();
    fill_device(entry, device);
    if (with_calibrations) fill_calibration(entry, device);
  }
  return message;
}

Message::Message BuildResponse(ResponseType type) {
  Message::Message message;
  message.set_type(MessageKindScope::Response);
  message.mutable_response()->set_type(type);
  message.mutable_response()->set_status(ResponseStatusScope::Success);
  return message;
}

vek::net::SharedData Serialize(const Message::Message& message) {
  // ByteSizeLong also stores the sizes of the nested parts in the message, and
  // SerializeWithCachedSizesToArray relies on them. The message must not change between the two
  // calls.
  const size_t size = message.ByteSizeLong();
  // Left uninitialised, as the serialization writes each of the bytes.
  const auto bytes = std::make_shared_for_overwrite<uint8_t[]>(size);
  message.SerializeWithCachedSizesToArray(bytes.get());
  return vek::net::share(bytes, {bytes.get(), size});
}

std::array<CameraImage, 2> MakeCameraImages(const ImageEvent& event) {
  using vek::net::share;
  // Made once, at the first call, and then shared by all images that bring no tables of their own.
  static const std::shared_ptr<const UndistortionTables> usual_tables = GenerateUndistortionTable(nullptr, true);
  const auto& tables = event.undistortion ? event.undistortion : usual_tables;
  // Each camera's pixels are passed on as a single range of bytes, so the rows must lie without
  // gaps between them. A continuous image is not copied: the new Mat refers to the same pixels and
  // keeps them alive. One with gaps is cloned, which closes them.
  const auto stack = std::make_shared<const cv::Mat>(event.image.isContinuous() ? event.image : event.image.clone());
  // For 480 rows this is 240: camera 0 starts at row 0 and camera 1 at row 240. With 640 bytes to
  // a row, each range has 240 * 640 = 153600 bytes. An odd last row belongs to neither.
  const int height = stack->rows / 2;
  const auto camera = [&](int index) {
    return CameraImage{.width = static_cast<uint32_t>(stack->cols),
                       .height = static_cast<uint32_t>(height),
                       .timestamp = static_cast<uint64_t>(event.device_timestamp),
                       .pixels = share(stack, {stack->ptr(index * height), height * stack->step[0]}),
                       .undistortion = share(tables, {(*tables)[index].data(), undistortion_table_bytes})};
  };
  return {camera(0), camera(1)};
}

}  // namespace zell
