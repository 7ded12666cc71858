// Does what a tracking runner is told.
#pragma once

#include <memory>
#include <optional>
#include <thread>

#include "tracking/fiducial/Tracker.h"
#include "tracking/runner/Messages.h"
#include "tracking/runner/TrackingRunner.h"

namespace zell {

// Belongs to the frame loop, which calls it between two frames. A change of the model runs on a thread of its own,
// while the old model goes on; messages wait until it has ended.
class TrackingRunner::MessageHandler {
 public:
  explicit MessageHandler(TrackingRunner& runner) : runner_(runner) {}

  // Handles the messages that wait now. One that fails with an exception stays, to be handled again.
  void processQueue();

  void finish_model_change() { evaluator_thread_ = {}; }

  // Null when off.
  kr::fiducial::Tracker* fiducial_tracker() const { return fiducials_on_ ? fiducial_tracker_.get() : nullptr; }

 private:
  // What is reported at the end of a drain.
  struct Changes {
    bool stopped = false, started = false;
  };

  // What messages have asked for since the last change of the model. The rest is in the runner's ModelRequest.
  struct ModelChange {
    bool is_due = false;
    std::optional<TrackingMode> mode;
    StageParameters thresholds;
  };

  void handle(tracking_runner::Message& message);
  void handle_single_model(tracking_runner::Message& message);
  void stop();
  void start();
  bool choose_model();
  void reload(const tracking_runner::ReloadMessage& message);
  bool take_request(const tracking_runner::ReloadMessage& message);
  void start_model_change();
  void set_camera_orientation(CameraOrientation orientation);
  void set_image_mask(const MaskConfig& mask);
  void enter_multi_model_mode(tracking_runner::EnableMultiModelModeMessage& message);
  void exit_multi_model_mode();
  void switch_fiducial_tracker(bool enabled);
  void end_unused_fiducial_tracker();
  void place_fiducial_camera();
  void report_fiducials(const std::vector<kr::fiducial::Data>& detections);
  void report_status(tracking_runner::MessageType reason);

  TrackingRunner& runner_;
  State reported_state_ = State::Idle;
  Changes unreported_;
  ModelChange model_change_;
  bool fiducials_on_ = false;
  std::unique_ptr<kr::fiducial::Tracker> fiducial_tracker_;  // for a moment also when off
  std::jthread evaluator_thread_;                            // of the latest change of the model
};

}  // namespace zell
