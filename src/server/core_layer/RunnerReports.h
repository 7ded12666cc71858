// Turns what the tracking runners report into events for the client layer.
#pragma once

#include <atomic>

#include "cameras/device_layer/IDeviceLayer.h"
#include "foundation/events/EventQueue.h"
#include "foundation/metrics/MetricProvider.h"
#include "server/core_layer/CoreEvents.h"
#include "server/core_layer/MountCorrectionSetting.h"
#include "tracking/runner/Listener.h"

namespace zell {

// The one listener of all runners, called from all of their threads.
class RunnerReports : public TrackingRunner::Listener {
 public:
  // All three outlive this.
  RunnerReports(EventQueue<CoreEventOut>& core_out, IDeviceLayer& devices, const MountCorrectionSetting& mounting);

  // While several models run on one device, nobody is told its status and it isn't rebooted.
  void set_multi_model_mode(bool on) { multi_model_mode_ = on; }
  // Whether a runner has changed what its device looks like since the last call.
  bool take_device_info_change() { return device_info_changed_.exchange(false); }

  SpaceTransforms transforms(const TrackingRunner::PoseContext& context) const;

  void onStatusChanged(uint32_t device_id, tracking_runner::MessageType reason, TrackingRunner& runner) override;
  void onTrackingFrame(uint32_t device_id, const kr::TrackingHands& hands, const TrackingRunner::PoseContext& context,
                       float frame_rate) override;
  void onIMU(uint32_t device_id, const ZellIMUEvent& sample, TrackingRunner& runner) override;
  void onImage(uint32_t device_id, const FrameInfo& info, const cv::Mat& image,
               const std::shared_ptr<const UndistortionTables>& undistortion, TrackingRunner& runner) override;
  void onDeviceFailure(uint32_t, TrackingRunner&) override {}
  void onDeviceRecovered(uint32_t, TrackingRunner&) override {}
  void onTrackingModeChanged(uint32_t, TrackingMode, TrackingRunner&) override {}
  void onTrackingLoopFailed(uint32_t, const std::shared_ptr<CaptureDevice>&, TrackingRunner&) override {}
  void onDeviceInfoChanged() override { device_info_changed_ = true; }
  void onFiducials(uint32_t device_id, const std::vector<kr::fiducial::Data>& detections,
                   const TrackingRunner::PoseContext& context) override;
  void onHeadPose(uint32_t device_id, const HeadPose& pose, const TrackingRunner::PoseContext& context) override;
  void onDeviceTemperature(uint32_t device_id, const std::vector<float>& temperatures) override;
  void onBrokenDeviceDetected(uint32_t device_id) override;

 private:
  EventQueue<CoreEventOut>& core_out_;
  IDeviceLayer& devices_;
  const MountCorrectionSetting& mounting_;
  std::atomic<bool> multi_model_mode_{false};
  std::atomic<bool> device_info_changed_{false};

  MetricProvider metrics_{"core_layer", "Core Layer"};
  kr::ValueMetric<long>& image_timestamp_ = metrics_.CreateMetric<long>("receive_camera_frame_timestamp");
  kr::ValueMetric<long>& frame_id_ = metrics_.CreateMetric<long>("frame_id");
  kr::ValueMetric<float>& framerate_ = metrics_.CreateMetric<float>("framerate", "fps", 1000);
};

}  // namespace zell
