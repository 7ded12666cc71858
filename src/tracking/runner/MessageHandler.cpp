/*
 * Drains the runner's queue and turns messages into changes of the runner, its capture device, its
 * hand tracker and the marker tracker. processQueue() gives each message to handle(), which passes
 * on to handle_single_model() what makes sense only with one model. Stops and starts are gathered
 * and reported after the drain. Reloads are merged in model_change_ until the last one waiting,
 * then a thread builds the model while the queue is closed. Device ids, mask and model request
 * change under state_mutex_, which is released before the listener is called, since its operations
 * may need that lock.
 */
#include "tracking/runner/MessageHandler.h"

#include <exception>
#include <utility>

#include "foundation/log/Logger.h"
#include "tracking/hand_tracker/HandTracker.h"
#include "tracking/runner/Listener.h"

namespace zell {

using namespace tracking_runner;

void TrackingRunner::MessageHandler::processQueue() {
  // Those that come meanwhile have to wait, so that the frames get their turn.
  size_t waiting = runner_.messages_.size();
  // Warns at lengths 5, 10, 15 and so on, not at each length above a limit.
  if (waiting > 0 && waiting % 5 == 0) ZELL_LOG(console, warning, "Queue Size is growing, current size: {}", waiting);
  for (; waiting > 0 && runner_.state_ != State::ExitRequested; --waiting) {
    // The message stays at the front until handle() has returned. An exception therefore leaves it
    // in the queue, and reload() still finds its own message among those it counts.
    const std::shared_ptr<Message> message = runner_.messages_.front();
    if (!message) break;
    handle(*message);
    runner_.messages_.pop();
  }
  end_unused_fiducial_tracker();
  // Several stops and starts in one drain become at most one report of each kind per device id.
  // When handle() throws, this point isn't reached, and what was noted so far stays in unreported_
  // for the next call.
  const Changes changes = std::exchange(unreported_, {});
  for (const auto& [happened, reason] :
       {std::pair(changes.stopped, MessageType::Stop), std::pair(changes.started, MessageType::Start)})
    if (happened)
      for (const uint32_t id : runner_.device_ids()) runner_.listener_.onStatusChanged(id, reason, runner_);
}

void TrackingRunner::MessageHandler::handle(Message& message) {
  switch (message.type()) {
    case MessageType::Exit:
      // Ends the drain too: the loop in processQueue() checks the state before each message, so
      // those behind this one are not handled.
      runner_.state_ = State::ExitRequested;
      return;
    case MessageType::Stop:
      return stop();
    case MessageType::Start:
      return start();
    case MessageType::EnableMultiModelMode:
      return enter_multi_model_mode(static_cast<EnableMultiModelModeMessage&>(message));
    case MessageType::DisableMultiModelMode:
      return exit_multi_model_mode();
    case MessageType::Framerate: {
      const double fps = static_cast<FramerateMessage&>(message).fps;
      if (!runner_.capture_device_->set_fps(fps)) ZELL_LOG(console, error, "Could not set device framerate to {}", fps);
      return;
    }
    case MessageType::FiducialsDetected:
      return report_fiducials(static_cast<FiducialsDetectedMessage&>(message).detections);
    case MessageType::ModelEvaluationPaused:
      if (runner_.hand_tracker_->has_evaluator())
        runner_.hand_tracker_->set_model_evaluation_paused(static_cast<ModelEvaluationPausedMessage&>(message).paused);
      return;
    case MessageType::FiducialTrackerState:
      return switch_fiducial_tracker(static_cast<FiducialTrackerStateMessage&>(message).enabled);
    // Whatever is not handled above acts on the one model or its device's settings, and is refused
    // in multi-model mode.
    default:
      return handle_single_model(message);
  }
}

void TrackingRunner::MessageHandler::handle_single_model(Message& message) {
  if (runner_.device_ids().size() != 1) {
    ZELL_LOG(console, error, "Operation unsupported when in multi-model mode");
    return;
  }
  switch (message.type()) {
    case MessageType::Reload:
      return reload(static_cast<ReloadMessage&>(message));
    case MessageType::CameraOrientation:
      return set_camera_orientation(static_cast<CameraOrientationMessage&>(message).orientation);
    case MessageType::ImageMask:
      return set_image_mask(static_cast<ImageMaskMessage&>(message).mask);
    case MessageType::ImagesOn:
      runner_.images_on_ = static_cast<ImagesOnMessage&>(message).enabled;
      report_status(message.type());
      ZELL_LOG(console, info, "ImageStreaming has been {}", runner_.images_on_ ? "Enabled" : "Disabled");
      return;
    case MessageType::AutoexposureEnabled: {
      const bool enabled = static_cast<AutoexposureEnabledMessage&>(message).enabled;
      runner_.hand_tracker_->set_auto_exposure_enabled(enabled);
      runner_.auto_exposure_enabled_ = enabled;
      return report_status(message.type());
    }
    case MessageType::ISPEnabled:
      return runner_.capture_device_->set_isp_enabled(static_cast<ISPEnabledMessage&>(message).enabled);
    default:
      return;
  }
}

// The state is set each time, but the device is switched and a report noted only when
// reported_state_ really changes, so a second Stop in a row does neither.
void TrackingRunner::MessageHandler::stop() {
  runner_.state_ = State::Idle;
  if (std::exchange(reported_state_, State::Idle) == State::Idle) return;
  unreported_.stopped = true;
  runner_.capture_device_->set_device_status(false);
}

void TrackingRunner::MessageHandler::start() {
  // Tracking needs a model. If there is none and none can be built, the state stays as it was and
  // no start is reported.
  if (!runner_.hand_tracker_->has_evaluator() && !choose_model()) return;
  runner_.state_ = State::Tracking;
  if (std::exchange(reported_state_, State::Tracking) == State::Tracking) return;
  unreported_.started = true;
  runner_.capture_device_->set_device_status(true);
}

// Builds the model on the calling thread, unlike start_model_change(), so the caller knows on
// return whether there is one. An exception is logged and counts as failure; it doesn't reach
// processQueue(), so the message isn't tried again.
bool TrackingRunner::MessageHandler::choose_model() try {
  return runner_.update_evaluator(runner_.tracking_mode(), {});
} catch (const std::exception& error) {
  ZELL_LOG(console, error, "Exception updating evaluator: {}", error.what());
  return false;
}

void TrackingRunner::MessageHandler::reload(const ReloadMessage& message) {
  // is_due stays set until a change starts. With three reloads waiting, of which only the first
  // asks for something new, the first two just add to model_change_ and the third starts the
  // change. Without an evaluator the first one starts it at once.
  if (take_request(message) || message.force || message.classifier_thresholds) model_change_.is_due = true;
  if (message.tracking_mode) model_change_.mode = message.tracking_mode;
  if (message.classifier_thresholds) model_change_.thresholds = *message.classifier_thresholds;
  // Building a model takes long, and one that the next request replaces would hold up everything for nothing.
  const bool is_last = runner_.messages_.reloads() == 1;
  if (model_change_.is_due && (is_last || !runner_.hand_tracker_->has_evaluator())) start_model_change();
}

// True when it asks for something new. The tracking mode itself only changes together with the model.
bool TrackingRunner::MessageHandler::take_request(const ReloadMessage& message) {
  // Hints and model id are stored here, under the lock; a new mode is only compared, and travels
  // on in model_change_.
  const MutexLock lock(runner_.state_mutex_);
  ModelRequest& request = runner_.model_request_;
  bool changed = message.tracking_mode && *message.tracking_mode != runner_.tracking_mode_;
  if (message.hints && *message.hints != request.hints) {
    request.hints = *message.hints;
    changed = true;
  }
  if (message.model_id && message.model_id != request.model_id) {
    request.model_id = message.model_id;
    changed = true;
  }
  return changed;
}

void TrackingRunner::MessageHandler::start_model_change() {
  // Taking the collected change out leaves an empty one, so that later reloads start afresh. If no
  // message named a mode, the present one is kept.
  const ModelChange change = std::exchange(model_change_, {});
  const TrackingMode mode = change.mode.value_or(runner_.tracking_mode());
  // The queue opens again with the end of the thread, also when the thread can't start.
  evaluator_thread_ = std::jthread([this, mode, thresholds = change.thresholds, closed = runner_.messages_.close()] {
    // An exception that left the thread's function would end the whole process.
    try {
      if (runner_.update_evaluator(mode, thresholds)) report_status(MessageType::Reload);
    } catch (const std::exception& error) {
      ZELL_LOG(console, error, "Exception updating evaluator: {}", error.what());
    }
  });
}

void TrackingRunner::MessageHandler::set_camera_orientation(CameraOrientation orientation) {
  // A repeated orientation ends here, without a new calibration or a report.
  if (runner_.camera_orientation_.exchange(orientation) == orientation) return;
  runner_.hand_tracker_->set_camera_orientation(orientation, runner_.capture_device_);
  runner_.refresh_calibration();
  place_fiducial_camera();
  report_status(MessageType::CameraOrientation);
}

void TrackingRunner::MessageHandler::set_image_mask(const MaskConfig& mask) {
  {
    // The lock covers only the comparison and the exchange; the tracker and the listener are
    // called without it.
    const MutexLock lock(runner_.state_mutex_);
    if (std::exchange(runner_.mask_config_, mask) == mask) return;
  }
  runner_.hand_tracker_->set_image_mask(mask, runner_.calibration());
  report_status(MessageType::ImageMask);
}

void TrackingRunner::MessageHandler::enter_multi_model_mode(EnableMultiModelModeMessage& message) {
  if (runner_.device_ids().size() != 1) {
    ZELL_LOG(console, error, "Already in multi-model mode");
    return;
  }
  runner_.hand_tracker_->enter_multi_model_mode(std::move(message.evaluators));
  {
    const MutexLock lock(runner_.state_mutex_);
    // The device's own id is put aside before the models' ids replace it. A device 7 with models
    // 11 and 12 goes by 11 and 12 until exit_multi_model_mode() gives it back 7.
    runner_.own_device_id_ = runner_.device_ids_.front();
    runner_.device_ids_.clear();
    for (const MultiModelEntry& entry : message.models) runner_.device_ids_.push_back(entry.device_id);
  }
  runner_.listener_.onDeviceInfoChanged();
}

void TrackingRunner::MessageHandler::exit_multi_model_mode() {
  if (!runner_.hand_tracker_->is_multi_model_mode()) {
    ZELL_LOG(console, error, "Can't exit multi-model mode if not already in it");
    return;
  }
  runner_.hand_tracker_->exit_multi_model_mode();
  {
    const MutexLock lock(runner_.state_mutex_);
    runner_.device_ids_ = {std::exchange(runner_.own_device_id_, 0)};
  }
  runner_.listener_.onDeviceInfoChanged();
  // There is no model to go back to when there was none before.
  if (runner_.state_ == State::Tracking && !runner_.hand_tracker_->has_evaluator()) choose_model();
}

void TrackingRunner::MessageHandler::switch_fiducial_tracker(bool enabled) {
  // Set first, because fiducial_tracker() and end_unused_fiducial_tracker() go by it. When
  // switched off, a tracker that isn't ready stays but is hidden, and a later processQueue() ends
  // it. When switched on, a ready tracker is replaced by a new one, which takes the device's
  // present id.
  fiducials_on_ = enabled;
  end_unused_fiducial_tracker();
  // One that isn't ready yet is as good as new.
  if (!enabled || (fiducial_tracker_ && !fiducial_tracker_->is_ready())) return;
  try {
    fiducial_tracker_ = std::make_unique<kr::fiducial::Tracker>(
        static_cast<int32_t>(runner_.first_device_id()), [this](std::vector<kr::fiducial::Data> detections) {
          // Detections go through the queue instead of straight to the listener, so they are
          // reported from the frame loop, in order with the other messages.
          runner_.postMessage(std::make_shared<FiducialsDetectedMessage>(std::move(detections)));
        });
    place_fiducial_camera();
  } catch (const std::exception& error) {
    ZELL_LOG(console, error, "Failed to initialise marker tracker: {}", error.what());
  }
}

// Not before it is ready, since the frames would have to wait for that.
void TrackingRunner::MessageHandler::end_unused_fiducial_tracker() {
  // Called after each drain as well, which catches a tracker that became ready after it was
  // switched off.
  if (!fiducials_on_ && fiducial_tracker_ && fiducial_tracker_->is_ready()) fiducial_tracker_.reset();
}

// An upside-down device has its second camera in the upper image.
void TrackingRunner::MessageHandler::place_fiducial_camera() {
  if (fiducial_tracker_)
    fiducial_tracker_->set_camera_index(runner_.camera_orientation_ == CameraOrientation::FixedInverted ? 1 : 0);
}

void TrackingRunner::MessageHandler::report_fiducials(const std::vector<kr::fiducial::Data>& detections) {
  // The tracker may have been made under an id that the device no longer has: in or before multi-model mode.
  if (fiducial_tracker()) runner_.listener_.onFiducials(runner_.first_device_id(), detections, runner_.pose_context());
}

// Reports under the first device id only. For Reload it runs on the evaluator thread, otherwise on
// the frame loop's.
void TrackingRunner::MessageHandler::report_status(MessageType reason) {
  runner_.listener_.onStatusChanged(runner_.first_device_id(), reason, runner_);
}

}  // namespace zell
