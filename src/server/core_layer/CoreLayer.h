// Stands between the cameras and the client layer.
#pragma once

#include <functional>
#include <memory>
#include <thread>

#include "cameras/device_layer/IDeviceLayer.h"
#include "foundation/config/Config.h"
#include "foundation/events/EventQueue.h"
#include "foundation/system/UIThreadRegistry.h"
#include "server/core_layer/ICoreLayer.h"
#include "server/core_layer/MountCorrectionSetting.h"
#include "server/core_layer/RunnerReports.h"
#include "server/core_layer/RunnerSet.h"
#include "tracking/runner/TrackingRunner.h"

namespace zell {

// A tracking runner for each camera does the work. Commands of the client layer reach the runners on a thread of the
// layer's own; control requests call them directly, without a lock that others need.
class CoreLayer : public ICoreLayer, private DeviceUpdateListener, private ICoreEventInHandler {
 public:
  using RunnerFactory = std::function<std::unique_ptr<TrackingRunner>(
      Config&, TrackingRunner::Listener&, uint32_t device_id, std::shared_ptr<CaptureDevice>, CameraOrientation,
      const MaskConfig&, UIThreadRegistry&)>;
  static RunnerFactory defaultRunnerFactory();

  // The first three outlive the layer.
  CoreLayer(Config& config, IDeviceLayer& devices, UIThreadRegistry& registry,
            RunnerFactory make_runner = defaultRunnerFactory());
  ~CoreLayer() override;

  void start();
  // Ends all runners. Control requests must have ended before.
  void stop();

  std::shared_ptr<CoreEventOut> get_next_event(std::chrono::milliseconds timeout) override;
  void push_event(std::shared_ptr<CoreEventIn> event) override;

  std::optional<uint32_t> getDefaultDeviceId() override;
  std::optional<double> getGain(uint32_t id) override;
  bool setGain(uint32_t id, double gain) override;
  std::optional<int64_t> getExposure(uint32_t id) override;
  bool setExposure(uint32_t id, int64_t nanoseconds, bool force) override;
  std::optional<int64_t> getPulseWidth(uint32_t id) override;
  bool setPulseWidth(uint32_t id, int64_t nanoseconds) override;
  std::optional<double> getFPS(uint32_t id) override;
  bool setFPS(uint32_t id, double fps) override;
  bool setImmersed(uint32_t id, bool immersed) override;
  bool setDeviceTransform(uint32_t id, const Matrix4f& transform, int32_t origin) override;
  bool unsetDeviceTransform(uint32_t id) override;
  std::shared_ptr<const Calibration> getCalibration(uint32_t id) override;
  MountCorrection getMountCorrection() override;
  void setMountCorrection(const MountCorrection& update) override;
  std::vector<std::string> getRequestedHints(uint32_t id) override;
  std::vector<std::string> getActiveHints(uint32_t id) override;
  std::vector<Model> getModelInfo(uint32_t id) override;
  std::vector<Model> getCandidateModels(uint32_t id, std::optional<TrackingMode> mode) override;
  bool setModel(uint32_t id, const std::string& name) override;
  std::optional<std::pair<float, float>> getHandConfidences(uint32_t id) override;
  void SetClassifierThresholds(uint32_t id, float init, float kill) override;
  void startRecording(uint32_t id, const RecordingSettings& settings, bool pause_tracking) override;
  bool isRecording(uint32_t id) override;
  std::vector<RecordingInfo> stopRecording(uint32_t id) override;
  void enableMultiModelMode(uint32_t id, const std::vector<MultiModelRequest>& models) override;
  void disableMultiModelMode() override;

 private:
  void DevicesUpdated() override { runners_.update(); }

  void process(const StartTracking& event) override { runners_.start_tracking(event.device_id); }
  void process(const StopTracking& event) override { runners_.stop_tracking(event.device_id); }
  void process(const ConfigureTracking& event) override;
  void process(const AggregateHintsUpdate& event) override;
  void process(const ClassifierThresholdsCoreEvent& event) override;

  void InputEventLoop(const std::stop_token& stop);

  IDeviceLayer& devices_;
  EventQueue<CoreEventIn> core_in_{"core_in"};
  EventQueue<CoreEventOut> core_out_{"core_out"};
  MountCorrectionSetting mounting_;
  RunnerReports reports_;
  RunnerSet runners_;
  std::jthread input_thread_;
};

}  // namespace zell
