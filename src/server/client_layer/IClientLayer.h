// The client layer as connections and control requests see it.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "data/CameraOrientation.h"
#include "data/MaskConfig.h"
#include "data/Matrix4f.h"
#include "data/TrackingMode.h"
#include "server/client_layer/ClientEvents.h"

namespace zell {

// A device in a list.
struct DeviceSummary {
  uint32_t id = 0;
  std::string type;  // the model's name
  uint32_t clients = 0;
  bool streaming = false;  // it tracks
  std::string serial_number;
  std::string device_firmware;

  bool operator==(const DeviceSummary& other) const;  // the firmware doesn't count
};

// One JSON object on one line.
std::string ToJson(const DeviceSummary& device);

struct DeviceDetails {
  std::string device_hardware;
  std::string device_serial;
  std::string device_firmware;
  uint32_t device_id = 0;
  bool has_device_transform = false;
  bool has_custom_device_transform = false;  // the user set it
  bool device_transform_configurable = false;
  Matrix4f device_transform = Matrix4f::Identity();
  uint8_t usb_speed = 0;  // 0 when unknown

  bool operator==(const DeviceDetails& other) const;  // the same device with the same firmware
};

// Any thread may call. Settings are on disk when a setter returns, and reach the running devices soon after; those of
// one device belong to its serial number and outlast its id.
class IClientLayer {
 public:
  virtual ~IClientLayer() = default;

  // The oldest event for the clients; empty when none came in time, or when `wake` was called since the last time.
  virtual std::shared_ptr<ClientEventOut> get_next_event(std::chrono::milliseconds timeout) = 0;
  virtual void wake() = 0;
  virtual void push_event(std::shared_ptr<ClientEventIn> event) = 0;

  virtual std::vector<DeviceSummary> get_devices() = 0;  // by ascending id
  virtual std::optional<DeviceDetails> get_device_info(uint32_t device_id) = 0;

  virtual bool get_allow_images() = 0;
  virtual void set_allow_images(bool allowed) = 0;
  virtual std::optional<CameraOrientation> get_camera_orientation(uint32_t device_id) = 0;
  // False for an unknown device and for `Automatic`.
  virtual bool set_camera_orientation(uint32_t device_id, CameraOrientation orientation) = 0;
  virtual bool get_paused() = 0;
  virtual void set_paused(bool paused) = 0;
  virtual void set_model_evaluation_paused(bool paused) = 0;  // until the server ends
  virtual MaskConfig get_image_mask(uint32_t device_id) = 0;  // all zero for an unknown device
  virtual void set_image_mask(uint32_t device_id, const MaskConfig& mask) = 0;
  virtual bool get_autoexposure_enabled(TrackingMode mode) = 0;
  virtual void set_autoexposure_enabled(TrackingMode mode, bool enabled) = 0;
  virtual void set_frame_subtraction(bool enabled) = 0;
  virtual std::optional<bool> get_frame_subtraction() = 0;  // empty while nobody has set it
  virtual void set_isp_enabled(bool enabled) = 0;
  virtual bool get_isp_enabled() = 0;
  virtual void set_hand_scale_factor(float factor) = 0;
  virtual float get_hand_scale_factor() = 0;
};

}  // namespace zell
