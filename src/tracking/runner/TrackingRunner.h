// Tracks the hands that one camera device sees.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "calibration/Calibration.h"
#include "calibration/UndistortionTable.h"
#include "cameras/capture/CaptureDevice.h"
#include "data/CameraOrientation.h"
#include "data/MaskConfig.h"
#include "data/Matrix4f.h"
#include "data/TrackingMode.h"
#include "foundation/config/Config.h"
#include "foundation/system/UIThreadRegistry.h"
#include "foundation/threads/Mutex.h"
#include "tracking/evaluator/StageEngine.h"
#include "tracking/model/Model.h"
#include "tracking/runner/CameraSettings.h"
#include "tracking/runner/MessageQueue.h"
#include "tracking/runner/ModelChoice.h"
#include "tracking/runner/Recorder.h"
#include "tracking/runner/RecordingSettings.h"
#include "tracking/runner/RunnerSettings.h"
#include "tracking/runner/TicketMutex.h"

namespace zell {

class HandTracker;
class HeadPoseEstimator;

namespace tracking_runner {
enum class MessageType : int32_t;
}  // namespace tracking_runner

// Reads the device's frames on one thread and its motion sensors on another, from `start` until the device closes,
// fails too often or the runner is destroyed. It idles until a Start message comes. Everybody else steers it with
// messages and the operations below, which any thread may call.
class TrackingRunner {
 public:
  class Listener;
  struct PoseContext;  // both in Listener.h
  class ResourceCreator;

  // One of the models that run side by side in multi-model mode.
  struct MultiModelEntry {
    uint32_t device_id = 0;         // under which its results are reported
    uint32_t source_device_id = 0;  // the device whose frames it gets
    std::string archive_name;
    std::optional<bool> bone_length_correction;
  };

  // What the device said of itself when the runner was made.
  struct DeviceDescription {
    std::string model;
    std::string serial;    // "UNKNOWN" without one
    std::string firmware;  // "UNKNOWN" without one
    Size resolution;       // of one camera
    uint8_t camera_count = 0;
    std::optional<uint8_t> usb_speed;
  };

  // The listener must outlive the runner. Throws what the device or the creator throws.
  TrackingRunner(Config& config, Listener& listener, uint32_t device_id, std::shared_ptr<CaptureDevice> capture_device,
                 CameraOrientation orientation, const MaskConfig& mask, UIThreadRegistry& registry,
                 const std::shared_ptr<ResourceCreator>& creator);
  ~TrackingRunner();  // ends it
  TrackingRunner(const TrackingRunner&) = delete;
  TrackingRunner& operator=(const TrackingRunner&) = delete;

  void start();  // once; throws std::runtime_error the second time
  // Waits for the frame in work, and for a model change to end. Nothing is reported afterwards. One thread at a time.
  void end();
  void postMessage(std::shared_ptr<tracking_runner::Message> message);

  // The runner's present state. These never wait for the device or the hand tracker.
  const DeviceDescription& device() const { return device_; }
  bool is_tracking() const { return state_ == State::Tracking; }
  TrackingMode tracking_mode() const;
  CameraOrientation camera_orientation() const { return camera_orientation_; }
  MaskConfig image_mask() const;
  bool images_on() const { return images_on_; }
  bool auto_exposure_enabled() const { return auto_exposure_enabled_; }
  std::optional<std::string> status_message() const;       // why the runner has given up
  std::shared_ptr<const Calibration> calibration() const;  // the one in use; null when the device never had one
  std::vector<std::string> getRequestedHints() const;
  std::vector<std::string> getActiveHints() const;
  std::vector<Model> getModelInfo() const;  // the running model; empty before the first one

  // Camera settings. Requests reach the device a little later, and of several only the last; what is given back is a
  // quarter of a second old at most.
  double getGain() const { return camera_settings_.values().gain; }
  bool setGain(double gain);
  std::optional<int64_t> getExposure() const { return camera_settings_.values().exposure; }  // nanoseconds
  bool setExposure(int64_t exposure, bool force);
  std::optional<int64_t> getPulseWidth() const { return camera_settings_.values().pulse_width; }  // nanoseconds
  bool setPulseWidth(int64_t pulse_width);
  std::optional<double> getFPS() const { return camera_settings_.values().fps; }
  bool setFPS(double fps);  // false when the device does not offer the rate

  // Asked of the device itself. The transforms throw std::runtime_error for a device that takes none.
  bool setDeviceTransform(const Matrix4f& transform, int32_t origin);
  bool unsetDeviceTransform();
  bool setImmersed(bool immersed) { return capture_device_->set_immersed(immersed); }
  std::shared_ptr<const Calibration> getCalibration() const { return capture_device_->get_calibration(); }
  PoseContext pose_context() const;  // that a report would have now
  float getDeviceFrameRate() const { return static_cast<float>(capture_device_->get_fps()); }

  std::pair<float, float> getHandConfidences() const;  // left, right
  // May build the model anew. Throws std::runtime_error in multi-model mode.
  void setClassifierThresholds(float init, float kill);
  // Tracks with the models of this archive from now on. Always true; an archive that can't be used leaves the running
  // model in place.
  bool setModel(const std::string& archive_name);
  // Builds all models before it returns. Throws std::runtime_error when one can't be used.
  void enableMultiModelMode(const std::vector<MultiModelEntry>& entries);
  void disableMultiModelMode();

  bool isRecording() const;
  // Throws std::runtime_error when a recording runs already or the files can't be made.
  void startRecording(const RecordingSettings& settings, bool pause_tracking);
  // Throws std::runtime_error without a recording. This and the start wait until earlier files are closed, which may
  // take seconds: hold no lock.
  std::vector<RecordingInfo> stopRecording();

 private:
  class AuxiliaryLoop;
  class FrameLoop;
  class MessageHandler;
  enum class State { Constructed = 0, Tracking = 2, Idle = 3, ExitRequested = 4, Ended = 5 };

  // Puts the best model for the mode in place, or keeps the one that is there. False when none can be used.
  bool update_evaluator(TrackingMode mode, const StageParameters& thresholds) ZELL_EXCLUDES(evaluator_ticket_);
  bool install(ModelChoice choice, TrackingMode mode, bool custom_thresholds) ZELL_EXCLUDES(evaluator_ticket_);

  std::vector<uint32_t> device_ids() const;
  uint32_t first_device_id() const;
  void refresh_calibration();  // keeps the old one when the device gives none
  void report_broken_device(const std::string& missing_data, const char* counter);

  Listener& listener_;
  const std::shared_ptr<ResourceCreator> resource_creator_;
  const std::shared_ptr<CaptureDevice> capture_device_;
  const DeviceDescription device_;
  const RunnerSettings settings_;

  std::atomic<State> state_ = State::Constructed;
  std::atomic<CameraOrientation> camera_orientation_;
  std::atomic<bool> images_on_ = true;
  std::atomic<bool> auto_exposure_enabled_ = false;
  std::atomic<bool> custom_thresholds_ = false;  // the running model was built with some
  std::atomic<bool> broken_device_reported_ = false;

  // Held for each frame, and while the model and the device change together. The others may be taken under it, but not
  // the other way round.
  TicketMutex evaluator_ticket_;

  mutable Mutex recorder_mutex_;
  std::unique_ptr<Recorder> recorder_ ZELL_GUARDED_BY(recorder_mutex_);
  std::unique_ptr<Recorder> ended_recorder_ ZELL_GUARDED_BY(recorder_mutex_);  // null while there is a recorder_
  bool pause_tracking_while_recording_ ZELL_GUARDED_BY(recorder_mutex_) = true;

  // Nothing is called while it is held; every reader takes a copy.
  mutable Mutex state_mutex_;
  std::vector<uint32_t> device_ids_ ZELL_GUARDED_BY(state_mutex_);  // one for each result of the hand tracker
  uint32_t own_device_id_ ZELL_GUARDED_BY(state_mutex_) = 0;        // only in multi-model mode
  TrackingMode tracking_mode_ ZELL_GUARDED_BY(state_mutex_);
  MaskConfig mask_config_ ZELL_GUARDED_BY(state_mutex_);
  std::shared_ptr<const Calibration> calibration_ ZELL_GUARDED_BY(state_mutex_);
  std::array<Matrix4f, 2> origin_transforms_ ZELL_GUARDED_BY(state_mutex_){Matrix4f::Identity(),
                                                                           Matrix4f::Identity()};  // of the calibration
  std::shared_ptr<const UndistortionTables> undistortion_table_ ZELL_GUARDED_BY(state_mutex_);     // null until needed
  ModelRequest model_request_ ZELL_GUARDED_BY(state_mutex_);
  std::vector<std::string> active_hints_ ZELL_GUARDED_BY(state_mutex_);
  std::vector<Model> running_models_ ZELL_GUARDED_BY(state_mutex_);
  std::optional<std::string> status_message_ ZELL_GUARDED_BY(state_mutex_);

  CameraSettings camera_settings_;
  tracking_runner::MessageQueue messages_;
  const std::shared_ptr<HeadPoseEstimator> head_pose_estimator_;
  std::shared_ptr<HandTracker> hand_tracker_;  // set by the constructor
  std::jthread tracking_thread_;
};

}  // namespace zell
