// The core layer as the client layer and the control requests see it.
#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "calibration/Calibration.h"
#include "calibration/MountCorrection.h"
#include "data/Matrix4f.h"
#include "data/TrackingMode.h"
#include "server/core_layer/CoreEvents.h"
#include "tracking/model/Model.h"
#include "tracking/runner/RecordingSettings.h"

namespace zell {

// What a model of multi-model mode has in place of a serial number.
inline std::string VirtualSerialNumber(const std::string& model_name, std::optional<bool> bone_length_correction) {
  return model_name + (bone_length_correction.value_or(false) ? "|bone_length_correction" : "");
}

// The two queues between the core layer and the client layer.
class ICoreEvents {
 public:
  virtual ~ICoreEvents() = default;
  // The oldest report of the devices; empty when none came in time.
  virtual std::shared_ptr<CoreEventOut> get_next_event(std::chrono::milliseconds timeout) = 0;
  virtual void push_event(std::shared_ptr<CoreEventIn> event) = 0;
};

// What control requests do with one device. Any thread may call. A device is named by the id under which it is listed;
// the models of multi-model mode have ids of their own, which these operations don't know. For an unknown id a getter
// gives an empty result and a setter false, unless it says that it throws. Failures are a std::runtime_error whose text
// is the reply to the peer, if nothing else is said.
class ICoreLayer : public ICoreEvents {
 public:
  virtual std::optional<uint32_t> getDefaultDeviceId() = 0;  // the first device; empty when there is none

  // Camera settings. The device takes a new value within its next turns; a getter tells what was read from it last.
  virtual std::optional<double> getGain(uint32_t id) = 0;
  virtual bool setGain(uint32_t id, double gain) = 0;
  virtual std::optional<int64_t> getExposure(uint32_t id) = 0;  // nanoseconds
  virtual bool setExposure(uint32_t id, int64_t nanoseconds, bool force) = 0;
  virtual std::optional<int64_t> getPulseWidth(uint32_t id) = 0;  // nanoseconds
  virtual bool setPulseWidth(uint32_t id, int64_t nanoseconds) = 0;
  virtual std::optional<double> getFPS(uint32_t id) = 0;
  virtual bool setFPS(uint32_t id, double fps) = 0;          // false also for a rate the device doesn't have
  virtual bool setImmersed(uint32_t id, bool immersed) = 0;  // throws for an unknown id

  // Where the device is. Both setters throw for an unknown id.
  virtual bool setDeviceTransform(uint32_t id, const Matrix4f& transform, int32_t origin) = 0;
  virtual bool unsetDeviceTransform(uint32_t id) = 0;
  virtual std::shared_ptr<const Calibration> getCalibration(uint32_t id) = 0;
  virtual MountCorrection getMountCorrection() = 0;  // one for all devices
  // Merges the update and lists all devices anew. Throws when the result could not be stored; it is in force all the
  // same.
  virtual void setMountCorrection(const MountCorrection& update) = 0;

  // Models and the hints that choose them.
  virtual std::vector<std::string> getRequestedHints(uint32_t id) = 0;
  virtual std::vector<std::string> getActiveHints(uint32_t id) = 0;
  virtual std::vector<Model> getModelInfo(uint32_t id) = 0;  // the running model, if any
  // Every model that fits the device, and the mode when there is one. Throws std::invalid_argument for an unknown id.
  virtual std::vector<Model> getCandidateModels(uint32_t id, std::optional<TrackingMode> mode) = 0;
  // The name of a model archive. Whether it exists shows only later. Throws for an unknown id and an empty name.
  virtual bool setModel(uint32_t id, const std::string& name) = 0;
  virtual std::optional<std::pair<float, float>> getHandConfidences(uint32_t id) = 0;  // left, right
  virtual void SetClassifierThresholds(uint32_t id, float init, float kill) = 0;       // throws for an unknown id

  // One recording at a time for each device. These three throw for an unknown id.
  virtual void startRecording(uint32_t id, const RecordingSettings& settings, bool pause_tracking) = 0;
  virtual bool isRecording(uint32_t id) = 0;
  virtual std::vector<RecordingInfo> stopRecording(uint32_t id) = 0;  // returns when the files are closed

  // Several models on the frames of one device, each shown to clients as a device of its own.
  struct MultiModelRequest {
    std::string model_name;
    std::optional<bool> bone_length_correction;
  };
  // Throws std::invalid_argument for an unknown id.
  virtual void enableMultiModelMode(uint32_t id, const std::vector<MultiModelRequest>& models) = 0;
  virtual void disableMultiModelMode() = 0;
};

}  // namespace zell
