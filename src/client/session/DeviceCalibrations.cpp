/*
 * Keeps the latest calibration of each device, learned from calibration messages and from camera
 * images, and answers pixel, ray and matrix queries from it. Both paths compare the incoming
 * source with the stored one, build a model only for a new one and end in SetCalibration, which
 * replaces the device's record under the lock. Readers copy a shared pointer under that lock and
 * calculate without it, so a record must not change once stored.
 */
#include "client/session/DeviceCalibrations.h"

#include <Eigen/LU>
#include <algorithm>
#include <limits>
#include <opencv2/core.hpp>
#include <stdexcept>
#include <vector>

#include "calibration/UndistortionTable.h"
#include "client/ApiException.h"
#include "client/images/FlatbufferConversions.h"
#include "client/session/ZellSession.h"
#include "wire/conversions/ZellCProtobuf.h"

namespace zell {
namespace {

ZellImageProperties ReadImageProperties(const FlatBuffers::Image& description) {
  const FlatBuffers::ImageProperties* properties = description.properties();
  if (!properties) throw api_exception(eZellResult_ProtocolError);
  uint32_t format = 0;
  if (description.format() == 0) format = 0x00317249;
  if (description.format() == 4) format = 0x49425247;
  return {.type = 1,
          .format = format,
          .bytes_per_pixel = properties->bytes_per_pixel(),
          .width = properties->width(),
          .height = properties->height(),
          .x_scale = description.scale_x(),
          .y_scale = description.scale_y(),
          .x_offset = description.offset_x(),
          .y_offset = description.offset_y()};
}

// Indices and sizes come from the message, so an index beyond the list and a part with too few
// bytes are both refused as protocol errors; longer parts pass.
const ImagePart& RequirePart(const ImageParts& parts, size_t index, uint64_t size) {
  if (index >= parts.size() || parts[index].size < size) throw api_exception(eZellResult_ProtocolError);
  return parts[index];
}

uint64_t PixelBytes(const ZellImageProperties& properties) {
  const uint64_t pixels = uint64_t{properties.width} * properties.height;
  // A pixel size of 0 counts as 1 byte. 640 by 480 pixels of 1 byte need 307200; a product beyond
  // 64 bits becomes UINT64_MAX, which no 32-bit part size reaches, so RequirePart refuses it.
  const uint64_t bytes_per_pixel = std::max(1u, uint32_t{properties.bytes_per_pixel});
  return pixels > UINT64_MAX / bytes_per_pixel ? UINT64_MAX : pixels * bytes_per_pixel;
}

// Needs a frame with an image for this camera, which HandleImage checks first. Nothing is copied:
// the image points into the received parts and is valid no longer than they are.
ZellImage ReadImage(const FlatBuffers::ImageFrame& frame, const ImageParts& parts, uint32_t camera) {
  const FlatBuffers::Image& description = *frame.images()->Get(camera);
  ZellImage image{};
  image.properties = ReadImageProperties(description);
  const ImagePart& pixels = RequirePart(parts, description.pixel_part(), PixelBytes(image.properties));
  image.data = pixels.buffer;
  image.offset = pixels.offset;
  // The undistortion tables follow the part table and the pixels of both cameras.
  const ImagePart& distortion = RequirePart(parts, 3 + camera, sizeof(UndistortionTables::value_type));
  image.distortion = reinterpret_cast<const float*>(distortion.data());
  return image;
}

// Some cameras are mounted sideways and give their images mirrored or upside down.
void FlipImage(const ZellImage& image, int32_t rotation) {
  const int width = static_cast<int>(image.properties.width), height = static_cast<int>(image.properties.height);
  if (width == 0 || height == 0 || (rotation != 1 && rotation != 2)) return;
  uint8_t* pixels = static_cast<uint8_t*>(const_cast<void*>(image.data)) + image.offset;
  // The matrix only wraps the received pixels, so the flip changes them in place. Rotation 1 swaps
  // the rows top to bottom; rotation 2 turns a row of 1 2 3 into 3 2 1.
  const cv::Mat view(height, width, CV_8UC1, pixels);
  cv::flip(view, view, rotation == 1 ? 0 : 1);
}

ZellVector ToVector(cv::Point2f point) {
  return {point.x, point.y, 1};
}

constexpr float nan = std::numeric_limits<float>::quiet_NaN();
constexpr ZellVector no_point{nan, nan, 1};

void WriteMatrix(const Matrix4f& matrix, float* destination) {
  std::copy_n(matrix.data(), 16, destination);
}

}  // namespace

// Takes the device from the current event and the image size from that device's state. With id 0
// the message is dropped.
void DeviceCalibrations::HandleCalibration(const Message::Calibration& message) {
  const uint32_t device_id = session_.event().device_id;
  if (device_id == 0) return;
  const std::shared_ptr<const DeviceState> device = session_.devices().GetDevice(device_id)->state();
  const std::shared_ptr<const CalibrationInfo> known = GetInfo(device_id);
  if (known && known->bytes == message.json()) return;
  HandleCalibration(device_id, device->image_width, device->image_height, message);
}

void DeviceCalibrations::HandleCalibration(uint32_t device_id, uint32_t width, uint32_t height,
                                           const Message::Calibration& message) {
  // The source only views the message's bytes, which is enough for comparing; SetCalibration makes
  // the lasting copy.
  const Source source{.kind = message.kind(), .width = width, .height = height, .bytes = message.json()};
  const std::shared_ptr<const CalibrationInfo> known = GetInfo(device_id);
  // Every device list repeats the calibrations, and a model takes long to make.
  const bool is_known = known && known->source == source;
  SetCalibration(device_id, source, is_known ? known->calibration : CalibEvent_FromPB(width, height, message));
}

void DeviceCalibrations::HandleImage(const FlatBuffers::ImageFrame& frame, const ImageParts& parts) {
  constexpr uint32_t wanted = eZellPolicyFlag_Images | eZellPolicyFlag_RawImages;
  const uint32_t device_id = session_.event().device_id;
  const DeviceReference device = session_.devices().FindDevice(device_id);
  // Either flag, set for the session or for the device, is enough; without one the message is not
  // even checked.
  if (!((session_.policy_flags() | (device ? device->policy_flags.load() : 0)) & wanted)) return;
  if (!frame.images() || frame.images()->size() < 2 || frame.status() != 0)
    throw api_exception(eZellResult_ProtocolError);

  ZellImageEvent event{};
  event.frame_id = static_cast<int64_t>(frame.frame_id());
  event.timestamp = session_.clock().Apply(static_cast<int64_t>(frame.images()->Get(0)->timestamp()));
  // Both images are checked before any calibration is stored, so a faulty frame throws and leaves
  // the calibrations as they were.
  for (uint32_t camera = 0; camera < 2; ++camera) event.images[camera] = ReadImage(frame, parts, camera);

  // Must come before GetInfo, so that the event carries the version of a calibration that arrives
  // with this image.
  HandleImageCalibration(device_id, frame);
  const std::shared_ptr<const CalibrationInfo> info = GetInfo(device_id);
  for (uint32_t camera = 0; camera < 2; ++camera) {
    if (info) FlipImage(event.images[camera], info->calibration->get_camera_rotation(camera));
    // With version 8 the cameras get 8 and 9, and the next calibration stored gets 12. Without a
    // calibration they get 0 and 1.
    event.images[camera].calibration_version = (info ? info->version : 0) + camera;
  }
  session_.event().Set(eZellEventType_Image, event);
}

void DeviceCalibrations::HandleImageCalibration(uint32_t device_id, const FlatBuffers::ImageFrame& frame) {
  const std::array tables{frame.images()->Get(0)->calibration(), frame.images()->Get(1)->calibration()};
  const FlatBuffers::CalibrationGen2* first = tables[0];
  if (!first || !first->payload()) return;
  const std::string_view bytes(reinterpret_cast<const char*>(first->payload()->data()), first->payload()->size());
  const Source source{
      .is_image = true, .kind = first->code(), .width = first->width(), .height = first->height(), .bytes = bytes};
  const std::shared_ptr<const CalibrationInfo> known = GetInfo(device_id);
  // An image may repeat the calibration of the one before, so refused bytes are remembered as
  // well; without that, a broken calibration would be decoded anew for each frame.
  if ((known && known->source == source) || refused_bytes_ == bytes) return;
  const std::shared_ptr<const Calibration> calibration = calib_from_fb(tables);
  if (!calibration) refused_bytes_ = bytes;
  SetCalibration(device_id, source, calibration);
}

void DeviceCalibrations::SetCalibration(uint32_t device_id, const Source& source,
                                        std::shared_ptr<const Calibration> calibration) {
  if (!calibration) return;
  auto info = std::make_shared<CalibrationInfo>();
  info->version = next_version_;
  // The caller's bytes may go away with the message. The record copies them and then points its
  // source at the copy; the assigned source alone would still view the old bytes.
  info->source = source;
  info->bytes = source.bytes;
  info->source.bytes = info->bytes;
  info->calibration = std::move(calibration);
  next_version_ += 4;  // leaves room for the numbers of the cameras
  // The finished record goes in as a whole, and a reader that still holds the former one keeps it
  // alive.
  const MutexLock lock(mutex_);
  calibrations_[device_id] = std::move(info);
}

std::shared_ptr<const DeviceCalibrations::CalibrationInfo> DeviceCalibrations::GetInfo(uint32_t device_id) const {
  const MutexLock lock(mutex_);
  const auto found = calibrations_.find(device_id);
  return found == calibrations_.end() ? nullptr : found->second;
}

std::shared_ptr<const Calibration> DeviceCalibrations::GetCalibration(const ZellDevice* device) const {
  const std::shared_ptr<const CalibrationInfo> info = GetInfo(session_.devices().GetIdOrPrimary(device));
  return info ? info->calibration : nullptr;
}

ZellVector DeviceCalibrations::PixelToRectilinear(const ZellDevice* device, uint8_t camera,
                                                  const ZellVector& pixel) const {
  const std::shared_ptr<const Calibration> calibration = GetCalibration(device);
  return calibration ? ToVector(calibration->PixelToRectilinear({pixel.x, pixel.y}, camera)) : no_point;
}

ZellVector DeviceCalibrations::RectilinearToPixel(const ZellDevice* device, uint8_t camera,
                                                  const ZellVector& ray) const {
  const std::shared_ptr<const Calibration> calibration = GetCalibration(device);
  return calibration ? ToVector(calibration->RectilinearToPixel({ray.x, ray.y}, camera)) : no_point;
}

void DeviceCalibrations::CameraMatrix(const ZellDevice* device, uint8_t camera, float* matrix) const {
  const std::shared_ptr<const Calibration> calibration = GetCalibration(device);
  // Without a calibration nine NaN values are written, so `matrix` needs room for at least nine
  // floats.
  std::ranges::copy(calibration ? calibration->get_camera_matrix(camera) : std::vector<float>(9, nan), matrix);
}

void DeviceCalibrations::DistortionCoeffs(const ZellDevice* device, uint8_t camera, float* coefficients) const {
  const std::shared_ptr<const Calibration> calibration = GetCalibration(device);
  // Without a calibration this gives eight zeros, where CameraMatrix gives NaN.
  std::ranges::copy(calibration ? calibration->get_distortion_coefficients(camera) : std::vector<float>(8),
                    coefficients);
}

void DeviceCalibrations::ScaleOffsetMatrix(const ZellDevice* device, uint8_t camera, float* matrix) const {
  const std::shared_ptr<const Calibration> calibration = GetCalibration(device);
  WriteMatrix(calibration ? calibration->get_scale_offset_matrix(camera) : Matrix4f(Matrix4f::Identity()), matrix);
}

void DeviceCalibrations::ExtrinsicCameraMatrix(const ZellDevice* device, uint8_t camera, float* matrix) const {
  // What a device list says wins over the model.
  const std::vector<Matrix4f> extrinsics = session_.devices().GetDeviceExtrinsics(device);
  if (!extrinsics.empty()) return WriteMatrix(extrinsics.at(camera), matrix);

  const std::shared_ptr<const Calibration> calibration = GetCalibration(device);
  if (!calibration) {
    // Written before the throw, so the caller's matrix is defined even on failure.
    WriteMatrix(Matrix4f::Identity(), matrix);
    throw std::runtime_error("Client is missing calibration for device");
  }
  // Both matrices start from the model's own frame.
  const Matrix4f camera_from_model = calibration->get_extrinsic_matrix(camera);
  const std::optional<Matrix4f> origin_from_model =
      calibration->get_transform_to_origin(static_cast<int32_t>(session_.requested_origin()));
  // A point in the origin's frame goes back to the model's frame first, then to the camera's. If
  // the origin transform adds 10 along an axis and the camera matrix is the identity, the result
  // subtracts 10. Without a transform the points are taken to be in the model's frame.
  WriteMatrix(origin_from_model ? Matrix4f(camera_from_model * origin_from_model->inverse()) : camera_from_model,
              matrix);
}

bool DeviceCalibrations::GetRawCalibration(const ZellDevice* device, const char** text) {
  const std::shared_ptr<const Calibration> calibration = GetCalibration(device);
  if (!calibration) return false;
  if (calibration->type_id() != 3)
    throw std::runtime_error("Calibration is only available for KbRad4 calibrated devices");
  std::string json = calibration->to_json().ToString({.escape_slash = false, .indented = true});
  const MutexLock lock(mutex_);
  // The member owns the text, so `*text` stays valid after the return, until a later successful
  // call replaces it.
  raw_text_ = std::move(json);
  *text = raw_text_.c_str();
  return true;
}

}  // namespace zell
