// What a tracking runner reports, and to whom.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <string>
#include <vector>

#include "calibration/Calibration.h"
#include "calibration/UndistortionTable.h"
#include "cameras/capture/CaptureDevice.h"
#include "data/FiducialData.h"
#include "data/HandRecords.h"
#include "data/HeadPose.h"
#include "data/Matrix4f.h"
#include "data/TrackingMode.h"
#include "tracking/runner/TrackingRunner.h"

namespace zell {

struct FrameInfo;

// The space in which a report gives its poses, and the ways out of it.
struct TrackingRunner::PoseContext {
  std::shared_ptr<const Calibration> calibration;  // null when the device has none
  std::array<Matrix4f, 2> origin_transforms;       // to each CoordinateOrigin
  Matrix4f device_transform;
  std::string device_model;
  TrackingMode tracking_mode;
};

// Called from the threads of every runner at once, without a lock of the runner that its operations would need. What is
// reported about frames holds up the next frame, so these return soon. Nothing here may destroy the runner or wait for
// somebody who does. Images, pointers and copies may be kept.
class TrackingRunner::Listener {
 public:
  // The message type tells what changed: Exit, Stop and Start the runner itself, Reload the model, the others the
  // setting of that name. Exit is a runner's last report.
  virtual void onStatusChanged(uint32_t device_id, tracking_runner::MessageType reason, TrackingRunner& runner) = 0;
  virtual void onTrackingFrame(uint32_t device_id, const kr::TrackingHands& hands, const PoseContext& context,
                               float frame_rate) = 0;
  virtual void onIMU(uint32_t device_id, const ZellIMUEvent& sample, TrackingRunner& runner) = 0;
  // The image shares its pixels with the frame.
  virtual void onImage(uint32_t device_id, const FrameInfo& info, const cv::Mat& image,
                       const std::shared_ptr<const UndistortionTables>& undistortion, TrackingRunner& runner) = 0;
  // Frames stopped coming, though the device is open; and the first frame at all or after that.
  virtual void onDeviceFailure(uint32_t device_id, TrackingRunner& runner) = 0;
  virtual void onDeviceRecovered(uint32_t device_id, TrackingRunner& runner) = 0;
  virtual void onTrackingModeChanged(uint32_t device_id, TrackingMode mode, TrackingRunner& runner) = 0;
  // A frame failed with an exception; the next one is tried.
  virtual void onTrackingLoopFailed(uint32_t device_id, const std::shared_ptr<CaptureDevice>& device,
                                    TrackingRunner& runner) = 0;
  virtual void onDeviceInfoChanged() = 0;  // multi-model mode began or ended
  virtual void onFiducials(uint32_t device_id, const std::vector<kr::fiducial::Data>& detections,
                           const PoseContext& context) = 0;
  virtual void onHeadPose(uint32_t device_id, const HeadPose& pose, const PoseContext& context) = 0;
  virtual void onDeviceTemperature(uint32_t device_id, const std::vector<float>& temperatures) = 0;
  // Frames or motion samples are missing for too long. Once per runner.
  virtual void onBrokenDeviceDetected(uint32_t device_id) = 0;
  virtual ~Listener() = default;
};

}  // namespace zell
