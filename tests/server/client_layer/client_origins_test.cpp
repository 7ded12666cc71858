/*
 * Checks the geometry that clients receive, using matrices simple enough to work out by hand.
 * Hands and markers go through the mount correction, then the transform of the client's origin,
 * then the scale. Device and camera transforms have to undo the first two steps, so that a
 * client's coordinates lead back to the same physical point. The last test covers geometry that
 * cannot be undone or is incomplete.
 */
#include "server/client_layer/ClientOrigins.h"

#include <gtest/gtest.h>

#include <Eigen/Geometry>
#include <cmath>
#include <tuple>

#include "calibration/KbRad4.h"
#include "tests/calibration/Examples.h"

using namespace zell;

namespace {

// A quarter turn about z, then a step along x.
Matrix4f QuarterTurn(float x) {
  Matrix4f matrix = Matrix4f::Identity();
  // The values fill the block row by row, so (x, y) turns into (-y, x).
  matrix.topLeftCorner<3, 3>() << 0, -1, 0, 1, 0, 0, 0, 0, 1;
  matrix(0, 3) = x;
  return matrix;
}

Matrix4f Shift(float x, float y = 0) {
  Matrix4f matrix = Matrix4f::Identity();
  matrix(0, 3) = x;
  matrix(1, 3) = y;
  return matrix;
}

TEST(ClientOrigins, CorrectTheMountingBeforeTheyMoveToTheOrigin) {
  TrackingEvent event;
  // The order shows in the numbers. The palm at (1, 0, 0) is corrected to (2, 0, 0), turned to (0,
  // 2, 0) and moved to (100, 2, 0). Turning first and correcting afterwards would give (101, 1,
  // 0).
  event.transforms = {.to_origin = {QuarterTurn(100), Shift(0, 5)}, .mount_correction = Shift(1)};
  event.hands.hand_count = 2;
  event.hands.blocks[0].palm.position = event.hands.blocks[1].palm.position = {1, 0, 0};
  for (const auto& [origin, scale, x, y] : {std::tuple{OriginZellLegacy, 1.0f, 100.0f, 2.0f},
                                            {OriginZellLegacy, 2.0f, 200.0f, 4.0f},
                                            {OriginCamZero, 1.0f, 2.0f, 5.0f}}) {
    const TrackingEvent result = TransformTrackingEvent(origin, event, scale);
    for (const ZellHand& hand : result.hands.blocks) EXPECT_EQ(hand.palm.position, (ZellVector{x, y, 0}));
    // The pointer must lead to the result's own blocks; one copied from the source would still
    // show the old positions and could outlive them.
    EXPECT_TRUE(result.hands.hands == result.hands.blocks.data());
    EXPECT_EQ(result.timestamp, event.timestamp);
  }

  FiducialEvent fiducials;
  fiducials.transforms = event.transforms;
  fiducials.detections.resize(1);
  fiducials.detections[0].position = {1, 0, 0};
  const auto marker = TransformFiducialEvent(OriginZellLegacy, fiducials).detections.at(0);
  EXPECT_EQ(marker.position, (ZellVector{100, 2, 0}));
  // A quarter turn about z is the quaternion with z = sin 45° and w = cos 45°, both the root of
  // one half.
  EXPECT_FLOAT_EQ(marker.rotation.z, std::sqrt(0.5f));
  EXPECT_FLOAT_EQ(marker.rotation.w, std::sqrt(0.5f));
}

TEST(ClientOrigins, DevicesAndCamerasAreGivenRelativeToTheClient) {
  DeviceInfo device;
  device.camera_count = 2;
  device.calibration = std::make_shared<kr::KbRad4>(std::vector{ExampleKbRad4Camera(), ExampleKbRad4Camera(-0.06f)});
  device.transforms = {.to_origin = {QuarterTurn(32), Shift(8)}, .mount_correction = Shift(0, 3), .device = Shift(500)};
  for (const auto origin : {OriginZellLegacy, OriginCamZero}) {
    const DeviceInfo result = MakeClientDeviceList(origin, {device}).at(0);
    // A point of tracking space comes to the same place by both ways.
    const Eigen::Vector4f point(1, 2, 3, 1);
    // For the legacy origin (1, 2, 3) is corrected to (1, 5, 3), turned to (-5, 1, 3) and moved to
    // (27, 1, 3). The client's device transform must take that to (501, 2, 3), where the device's
    // own transform puts the original point.
    const Eigen::Vector4f for_client = device.transforms.to_origin[origin] * device.transforms.mount_correction * point;
    EXPECT_THAT(*result.client_device_transform * for_client, IsNear(device.transforms.device * point, 1e-4f));
    ASSERT_EQ(result.client_camera_extrinsics->size(), 2u);
    for (uint32_t camera = 0; camera < 2; ++camera)
      EXPECT_THAT(result.client_camera_extrinsics->at(camera) * for_client,
                  IsNear(device.calibration->get_extrinsic_matrix(camera) * point, 1e-4f));
  }
}

TEST(ClientOrigins, DevicesWithBadGeometryCanStillBeListed) {
  DeviceInfo without_calibration;
  without_calibration.camera_count = 2;
  // A matrix of zeros has no inverse, so the client's transform cannot be derived from it.
  without_calibration.transforms.mount_correction.setZero();
  without_calibration.transforms.device = Shift(5);
  DeviceInfo one_camera_missing;
  one_camera_missing.camera_count = 2;
  // Two cameras are announced but only one is calibrated.
  one_camera_missing.calibration = std::make_shared<kr::KbRad4>(std::vector{ExampleKbRad4Camera()});
  for (const DeviceInfo& device : MakeClientDeviceList(OriginZellLegacy, {without_calibration, one_camera_missing})) {
    // The list is there but empty; a partial one is not handed out.
    EXPECT_TRUE(device.client_camera_extrinsics->empty());
    // The device's own transform stands in when the correction cannot be undone.
    EXPECT_EQ(*device.client_device_transform, device.transforms.device);
  }
}

}  // namespace
