// What the client layer asks of the devices, and what the devices report to it.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "data/CameraOrientation.h"
#include "data/MaskConfig.h"
#include "data/TrackingMode.h"
#include "foundation/events/Dispatched.h"
#include "server/core_layer/DeviceInfo.h"
#include "server/core_layer/PayloadEvents.h"

namespace zell {

struct StartTracking;
struct StopTracking;
struct ConfigureTracking;
struct AggregateHintsUpdate;
struct ClassifierThresholdsCoreEvent;

class ICoreEventInHandler {
 public:
  virtual ~ICoreEventInHandler() = default;
  virtual void process(const StartTracking& event) = 0;
  virtual void process(const StopTracking& event) = 0;
  virtual void process(const ConfigureTracking& event) = 0;
  virtual void process(const AggregateHintsUpdate& event) = 0;
  virtual void process(const ClassifierThresholdsCoreEvent& event) = 0;
};

struct CoreCalibEvent;
struct CoreTrackingEvent;
struct CoreImageEvent;
struct CoreIMUEvent;
struct CoreDeviceList;
struct TrackingStatus;
struct DeviceFailure;
struct DeviceRecovered;
struct FramerateUpdate;
struct CoreFiducialEvent;
struct CoreHeadPoseEvent;
struct DeviceTemperatureEvent;

class ICoreEventOutHandler {
 public:
  virtual ~ICoreEventOutHandler() = default;
  virtual void process(const CoreCalibEvent& event) = 0;
  virtual void process(const CoreTrackingEvent& event) = 0;
  virtual void process(const CoreImageEvent& event) = 0;
  virtual void process(const CoreIMUEvent& event) = 0;
  virtual void process(const CoreDeviceList& event) = 0;
  virtual void process(const TrackingStatus& event) = 0;
  virtual void process(const DeviceFailure& event) = 0;
  virtual void process(const DeviceRecovered& event) = 0;
  virtual void process(const FramerateUpdate& event) = 0;
  virtual void process(const CoreFiducialEvent& event) = 0;
  virtual void process(const CoreHeadPoseEvent& event) = 0;
  virtual void process(const DeviceTemperatureEvent& event) = 0;
};

struct CoreEvent : Event {};

struct CoreEventIn : CoreEvent {
  using Handler = ICoreEventInHandler;
  virtual void accept(Handler& handler) const = 0;
};

struct CoreEventOut : CoreEvent {
  using Handler = ICoreEventOutHandler;
  virtual void accept(Handler& handler) const = 0;
};

// ---- To the devices ----

struct StartTracking : Dispatched<StartTracking, CoreEventIn> {
  explicit StartTracking(uint32_t id) : device_id(id) {}
  uint32_t device_id;
};

struct StopTracking : Dispatched<StopTracking, CoreEventIn> {
  explicit StopTracking(uint32_t id) : device_id(id) {}
  uint32_t device_id;
};

// Changes the settings that are present.
struct ConfigureTracking : Dispatched<ConfigureTracking, CoreEventIn> {
  explicit ConfigureTracking(uint32_t id) : device_id(id) {}
  uint32_t device_id;
  std::optional<TrackingMode> tracking_mode;
  std::optional<CameraOrientation> camera_orientation;
  std::optional<bool> images_on;
  std::optional<MaskConfig> image_mask;
  std::optional<bool> auto_exposure_enabled;
  std::optional<bool> frame_subtraction;
  std::optional<double> frame_rate;  // frames per second
  std::optional<bool> isp_enabled;
  std::optional<std::string> model_id;
  std::optional<bool> model_evaluation_paused;
  std::optional<bool> fiducial_tracking;
};

// All hints that are in force for a device.
struct AggregateHintsUpdate : Dispatched<AggregateHintsUpdate, CoreEventIn> {
  AggregateHintsUpdate(uint32_t id, std::vector<std::string> list) : device_id(id), hints(std::move(list)) {}
  uint32_t device_id;
  std::vector<std::string> hints;
};

// When a hand counts as found and when as lost.
struct ClassifierThresholds {
  float init = 0;
  float kill = 0;
};

struct ClassifierThresholdsCoreEvent : Dispatched<ClassifierThresholdsCoreEvent, CoreEventIn> {
  ClassifierThresholdsCoreEvent(uint32_t id, ClassifierThresholds values) : device_id(id), thresholds(values) {}
  uint32_t device_id;
  ClassifierThresholds thresholds;
};

// ---- From the devices ----

struct CoreCalibEvent : Dispatched<CoreCalibEvent, CoreEventOut> {
  CalibEvent event;
};

struct CoreTrackingEvent : Dispatched<CoreTrackingEvent, CoreEventOut> {
  TrackingEvent event;
  int64_t remaining_lifetime() const override { return event.remaining_lifetime(); }
};

struct CoreImageEvent : Dispatched<CoreImageEvent, CoreEventOut> {
  ImageEvent event;
  int64_t remaining_lifetime() const override { return event.remaining_lifetime(); }
};

struct CoreIMUEvent : Dispatched<CoreIMUEvent, CoreEventOut> {
  IMUEvent event;
  int64_t remaining_lifetime() const override { return event.remaining_lifetime(); }
};

// These two wait for the client layer as long as it takes; only what it makes of them goes stale.
struct CoreFiducialEvent : Dispatched<CoreFiducialEvent, CoreEventOut> {
  FiducialEvent event;
};

struct CoreHeadPoseEvent : Dispatched<CoreHeadPoseEvent, CoreEventOut> {
  HeadPoseEvent event;
};

// All devices there are, also when nothing has changed.
struct CoreDeviceList : Dispatched<CoreDeviceList, CoreEventOut> {
  std::vector<DeviceInfo> devices;
};

struct TrackingStatus : Dispatched<TrackingStatus, CoreEventOut> {
  uint32_t device_id = 0;
  TrackingMode tracking_mode = TrackingMode::Desktop;
  CameraOrientation camera_orientation = CameraOrientation::FixedNormal;
  MaskConfig image_mask;
  bool images_on = false;
  bool tracking = false;
  bool auto_exposure_enabled = false;
  std::optional<std::string> status_message;
};

struct FramerateUpdate : Dispatched<FramerateUpdate, CoreEventOut> {
  FramerateUpdate(uint32_t id, double fps) : device_id(id), frame_rate(fps) {}
  uint32_t device_id;
  double frame_rate;
};

struct DeviceTemperatureEvent : Dispatched<DeviceTemperatureEvent, CoreEventOut> {
  DeviceTemperatureEvent(uint32_t id, std::vector<float> values) : device_id(id), temperatures(std::move(values)) {}
  uint32_t device_id;
  std::vector<float> temperatures;
};

// Nothing in the server makes these two.
struct DeviceFailure : Dispatched<DeviceFailure, CoreEventOut> {
  uint32_t device_id = 0;
};

struct DeviceRecovered : Dispatched<DeviceRecovered, CoreEventOut> {
  uint32_t device_id = 0;
};

}  // namespace zell
