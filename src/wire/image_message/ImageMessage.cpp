/*
 * Builds the list of parts that carries a stereo pair of images, and checks the description when
 * it is received. Pixels and undistortion tables are passed on as shared views; only the leading
 * part table and the closing FlatBuffer are made here. The description refers to pixels by their
 * position in the list, and the part table's sections follow that same order, so a change to the
 * order in BuildImageMessage must be made in all three places.
 */
#include "wire/image_message/ImageMessage.h"

#include "wire/image_message/PartTable.h"

namespace zell {

namespace {

using vek::net::DataView;
using vek::net::share;
using vek::net::SharedData;
using Builder = flatbuffers::FlatBufferBuilder;

// Part 0 is the part table, so camera 0 has its pixels in part 1 and camera 1 in part 2.
constexpr uint8_t first_pixel_part = 1;

// Receivers put both images and one undistortion table into one buffer.
SharedData part_table(const std::array<CameraImage, 2>& cameras) {
  PartTable table{.buffers = {{}}, .sections = {}};
  // A running total: each section starts where the one before ended. Two images of 153,600 bytes
  // give offsets 0, 153,600 and 307,200, and the last size added completes the buffer's. The
  // reference points into the vector, so no buffer may be added while it is in use.
  uint32_t& size = table.buffers[0].size;
  for (const size_t part : {cameras[0].pixels.size, cameras[1].pixels.size, undistortion_table_bytes}) {
    table.sections.push_back({.offset = size, .size = static_cast<uint32_t>(part)});
    size += static_cast<uint32_t>(part);
  }
  // The parts are views, so the encoded bytes need an owner that outlives this function.
  const auto bytes = std::make_shared<const vek::net::DataBuffer>(table.encode());
  return share(bytes, *bytes);
}

// The view points into the calibration, which must outlive its use. A blob serves both cameras
// alike; otherwise each camera has its own floats.
DataView camera_bytes(const CalibrationBinary& calibration, uint8_t camera) {
  if (calibration.has_blob) return calibration.blob;
  const std::vector<float>& values = camera == 0 ? calibration.left : calibration.right;
  return {values.data(), values.size() * sizeof(float)};
}

auto describe_calibration(Builder& builder, const CalibrationBinary& calibration, const CameraImage& image,
                          uint8_t camera) {
  constexpr std::array<uint16_t, 5> codes{1, 2, 3, 4, 6};  // by the model's type id
  const auto type = static_cast<size_t>(calibration.type_id);
  // A model without a code still gets a table with the image's size, but neither code nor payload.
  // The test also guards the array: a negative id would become a huge size_t.
  if (type >= codes.size()) return FlatBuffers::CreateCalibrationGen2(builder, 0, 0, 0, image.width, image.height);
  const DataView bytes = camera_bytes(calibration, camera);
  const auto payload = builder.CreateVector(bytes.data, bytes.size);
  return FlatBuffers::CreateCalibrationGen2(builder, 0, 0, codes[type], image.width, image.height, payload);
}

auto describe_image(Builder& builder, const CameraImage& image, uint8_t camera,
                    const std::optional<CalibrationBinary>& calibration) {
  flatbuffers::Offset<FlatBuffers::CalibrationGen2> calibration_table;
  // FlatBuffers can't build one table inside another, so the calibration and the properties must
  // be complete before ImageBuilder starts.
  if (calibration) calibration_table = describe_calibration(builder, *calibration, image, camera);
  const auto properties = FlatBuffers::CreateImageProperties(builder, 0, image.width, image.height);
  FlatBuffers::ImageBuilder description(builder);
  description.add_camera(camera);
  description.add_properties(properties);
  // How the undistortion table maps a ray to the image: position = offset + scale * ray.
  description.add_offset_x(0.5f);
  description.add_offset_y(0.5f);
  // With the offset of 0.5, rays from -4 to 4 cover the range 0 to 1: a ray of 2 lands at 0.5 +
  // 0.125 * 2 = 0.75.
  description.add_scale_x(0.125f);
  description.add_scale_y(0.125f);
  description.add_timestamp(image.timestamp);
  description.add_pixel_part(first_pixel_part + camera);
  if (calibration) description.add_calibration(calibration_table);
  return description.Finish();
}

SharedData describe(const std::array<CameraImage, 2>& cameras, std::string_view device_serial, uint64_t frame_id,
                    const std::optional<CalibrationBinary>& calibration) {
  Builder builder;
  const std::array images{describe_image(builder, cameras[0], 0, calibration),
                          describe_image(builder, cameras[1], 1, calibration)};
  const std::array undistortion{FlatBuffers::CreateUndistortionEntry(builder, 0, 0, 0),
                                FlatBuffers::CreateUndistortionEntry(builder, 1, 0, 1)};
  const auto image_list = builder.CreateVector(images.data(), images.size());
  const auto undistortion_list = builder.CreateVector(undistortion.data(), undistortion.size());
  const auto frame = FlatBuffers::CreateImageFrame(builder, frame_id, image_list, 0, undistortion_list);
  // A string can't be created while a table is open either, so this precedes EventBuilder.
  const auto serial = builder.CreateString(device_serial.data(), device_serial.size());
  FlatBuffers::EventBuilder event(builder);
  event.add_type(image_event_type);
  event.add_image_frame(frame);
  // event.Finish() is an argument, so the event table is closed before CreateMessage opens the
  // envelope.
  builder.Finish(FlatBuffers::CreateMessage(builder, image_message_kind, 0, 0, event.Finish(), serial));
  // Release hands over the builder's memory, which would otherwise go with the builder on return.
  const auto buffer = std::make_shared<const flatbuffers::DetachedBuffer>(builder.Release());
  return share(buffer, {buffer->data(), buffer->size()});
}

}  // namespace

ImageMessageParts BuildImageMessage(const std::array<CameraImage, 2>& cameras, std::string_view device_serial,
                                    uint64_t frame_id, const std::optional<CalibrationBinary>& calibration) {
  return {part_table(cameras),     cameras[0].pixels,       cameras[1].pixels,
          cameras[0].undistortion, cameras[1].undistortion, describe(cameras, device_serial, frame_id, calibration)};
}

const FlatBuffers::Message* VerifyImageMessage(const DataView& last_part) {
  // GetMessage merely reinterprets the bytes. The verifier has to confirm first that all offsets
  // stay inside the part, or reading a field could leave it.
  flatbuffers::Verifier verifier(last_part.data, last_part.size);
  return FlatBuffers::VerifyMessageBuffer(verifier) ? FlatBuffers::GetMessage(last_part.data) : nullptr;
}

}  // namespace zell
