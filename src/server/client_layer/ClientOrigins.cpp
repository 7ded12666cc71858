#include "server/client_layer/ClientOrigins.h"

#include <Eigen/LU>
#include <stdexcept>

#include "geometry/PoseTransform.h"

namespace zell {
namespace {

// The mount correction acts in tracking space, so it comes first.
PoseTransform ToClientSpace(CoordinateOrigin origin, const SpaceTransforms& transforms) {
  return PoseTransform(transforms.to_origin[origin] * transforms.mount_correction);
}

// The identity for a matrix that has no inverse.
Matrix4f Inverse(const Matrix4f& matrix) {
  const Matrix4f inverse = matrix.inverse();
  return inverse.allFinite() ? inverse : Matrix4f::Identity();
}

// Empty when the device has no calibration, or one for fewer cameras than it has.
std::vector<Matrix4f> CameraExtrinsics(const DeviceInfo& device, const Matrix4f& from_client) try {
  std::vector<Matrix4f> cameras;
  for (uint8_t i = 0; device.calibration && i < device.camera_count; ++i)
    cameras.push_back(device.calibration->get_extrinsic_matrix(i) * from_client);
  return cameras;
} catch (const std::runtime_error&) {
  return {};
}

}  // namespace

TrackingEvent TransformTrackingEvent(CoordinateOrigin origin, const TrackingEvent& event, float scale) {
  TrackingEvent result = event;
  ToClientSpace(origin, event.transforms).TransformHands(result.hands.blocks.data(), result.hands.hand_count, scale);
  return result;
}

FiducialEvent TransformFiducialEvent(CoordinateOrigin origin, const FiducialEvent& event) {
  FiducialEvent result = event;
  const PoseTransform transform = ToClientSpace(origin, event.transforms);
  for (kr::fiducial::Data& marker : result.detections) transform.TransformPose(marker.position, marker.rotation);
  return result;
}

std::vector<DeviceInfo> MakeClientDeviceList(CoordinateOrigin origin, std::vector<DeviceInfo> devices) {
  for (DeviceInfo& device : devices) {
    const SpaceTransforms& transforms = device.transforms;
    const Matrix4f from_client = Inverse(transforms.mount_correction) * Inverse(transforms.to_origin[origin]);
    device.client_device_transform = transforms.device * from_client;
    device.client_camera_extrinsics = CameraExtrinsics(device, from_client);
  }
  return devices;
}

}  // namespace zell
