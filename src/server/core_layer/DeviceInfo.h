// One camera device as the server describes it to itself and to its clients.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "calibration/Calibration.h"
#include "data/CameraOrientation.h"
#include "data/TrackingMode.h"
#include "server/core_layer/PayloadEvents.h"

namespace zell {

// The core layer fills everything but the last two members; the client layer adds those for each client.
struct DeviceInfo {
  std::string serial_number;  // clients and settings know a device by it
  std::string hardware_name;
  std::string firmware_version;
  uint32_t device_id = 0;
  std::array<float, 3> info{};  // room in the protocol that nothing fills
  bool tracking = false;
  uint32_t product_id = 0;  // 0 for a model that clients need not tell apart
  int64_t baseline_um = 0;  // 0 without a calibration
  CameraOrientation camera_orientation = CameraOrientation::FixedNormal;
  TrackingMode tracking_mode = TrackingMode::Desktop;
  bool has_device_transform = false;
  bool has_custom_device_transform = false;  // the user set it
  bool device_transform_configurable = false;
  SpaceTransforms transforms;
  uint8_t camera_count = 0;
  std::shared_ptr<const Calibration> calibration;  // empty when the device closed before it was read
  int32_t image_width = 0, image_height = 0;       // of one camera
  uint8_t usb_speed = 0;                           // 0 when unknown

  // In the origin that the client chose. Without a calibration the list of cameras is empty.
  std::optional<std::vector<Matrix4f>> client_camera_extrinsics;
  std::optional<Matrix4f> client_device_transform;
};

}  // namespace zell
