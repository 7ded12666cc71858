/*
 * Copies what the runners report into events and pushes them to one queue, from which the client
 * layer takes them. The callbacks run on the runners' threads, so the state they share here is two
 * atomic flags, the queue and the metrics. Reports with a pose or detections also carry the
 * transforms that held when they were made. The multi-model flag, set from outside, holds back
 * status reports and reboots.
 */
#include "server/core_layer/RunnerReports.h"

#include <memory>
#include <utility>

#include "data/FrameInfo.h"
#include "foundation/log/Logger.h"

namespace zell {

RunnerReports::RunnerReports(EventQueue<CoreEventOut>& core_out, IDeviceLayer& devices,
                             const MountCorrectionSetting& mounting)
    : core_out_(core_out), devices_(devices), mounting_(mounting) {
  image_timestamp_.Enable();
  frame_id_.Enable();
  framerate_.Enable();
  framerate_.StartSampling();
}

// The origin and device transforms come from the runner's context, but the mount correction is
// looked up anew at each call. A merged correction therefore shows in the next report, without any
// runner being told.
SpaceTransforms RunnerReports::transforms(const TrackingRunner::PoseContext& context) const {
  return {
      .to_origin = context.origin_transforms,
      .mount_correction = mounting_.transform(context.calibration.get(), context.device_model, context.tracking_mode),
      .device = context.device_transform};
}

// The reason is ignored: whatever has changed, the status is read from the runner as a whole.
void RunnerReports::onStatusChanged(uint32_t device_id, tracking_runner::MessageType, TrackingRunner& runner) {
  if (multi_model_mode_) return;
  // The calibration goes into the queue ahead of the status. A runner that has none yet sends the
  // status alone.
  if (auto calibration = runner.calibration()) {
    auto event = std::make_shared<CoreCalibEvent>();
    event->event.device_id = device_id;
    event->event.calibration = std::move(calibration);
    core_out_.push(std::move(event));
  }
  auto status = std::make_shared<TrackingStatus>();
  status->device_id = device_id;
  status->tracking_mode = runner.tracking_mode();
  status->camera_orientation = runner.camera_orientation();
  status->image_mask = runner.image_mask();
  status->images_on = runner.images_on();
  status->tracking = runner.is_tracking();
  status->auto_exposure_enabled = runner.auto_exposure_enabled();
  status->status_message = runner.status_message();
  core_out_.push(std::move(status));
}

void RunnerReports::onTrackingFrame(uint32_t device_id, const kr::TrackingHands& hands,
                                    const TrackingRunner::PoseContext& context, float frame_rate) {
  auto event = std::make_shared<CoreTrackingEvent>();
  event->event.device_id = device_id;
  event->event.hands = hands;
  // Two rates are in play: clients get the one passed by the runner, while the metric below takes
  // the one stored in the hands.
  event->event.device_fps = frame_rate;
  event->event.transforms = transforms(context);
  core_out_.push(std::move(event));
  framerate_.Update(hands.frame_rate);
  frame_id_.Update(hands.frame_id);
}

void RunnerReports::onIMU(uint32_t device_id, const ZellIMUEvent& sample, TrackingRunner&) {
  auto event = std::make_shared<CoreIMUEvent>();
  event->event.device_id = device_id;
  event->event.sample = sample;
  core_out_.push(std::move(event));
}

void RunnerReports::onImage(uint32_t device_id, const FrameInfo& info, const cv::Mat& image,
                            const std::shared_ptr<const UndistortionTables>& undistortion, TrackingRunner& runner) {
  auto event = std::make_shared<CoreImageEvent>();
  event->event.device_id = device_id;
  event->event.frame_number = info.frame_id;
  event->event.device_timestamp = info.timestamp;
  event->event.dark_frame = info.dark;
  // Copies the header and adds a reference, not the pixels. Whoever writes into the same buffer
  // later changes the event that is still queued.
  event->event.image = image;
  event->event.undistortion = undistortion;
  // No pose context comes with an image, so the calibration is asked from the runner and may be
  // empty.
  event->event.calibration = runner.calibration();
  core_out_.push(std::move(event));
  image_timestamp_.Update(info.timestamp);
}

void RunnerReports::onFiducials(uint32_t device_id, const std::vector<kr::fiducial::Data>& detections,
                                const TrackingRunner::PoseContext& context) {
  auto event = std::make_shared<CoreFiducialEvent>();
  event->event.device_id = device_id;
  event->event.detections = detections;
  event->event.transforms = transforms(context);
  core_out_.push(std::move(event));
}

void RunnerReports::onHeadPose(uint32_t device_id, const HeadPose& pose, const TrackingRunner::PoseContext& context) {
  auto event = std::make_shared<CoreHeadPoseEvent>();
  event->event.device_id = device_id;
  event->event.head_pose = pose;
  event->event.transforms = transforms(context);
  core_out_.push(std::move(event));
}

void RunnerReports::onDeviceTemperature(uint32_t device_id, const std::vector<float>& temperatures) {
  core_out_.push(std::make_shared<DeviceTemperatureEvent>(device_id, temperatures));
}

void RunnerReports::onBrokenDeviceDetected(uint32_t device_id) {
  if (multi_model_mode_) {
    // The mode is checked first, so in multi-model mode the device layer isn't even asked.
    ZELL_LOG(console, error, "Cannot reboot devices while in multi model mode, something has gone very wrong");
  } else if (!devices_.RebootDevice(device_id)) {
    // A refusal is only logged. The runner is left as it is.
    ZELL_LOG(console, error, "RebootDevice request is not supported for device id: {}", device_id);
  }
}

}  // namespace zell
