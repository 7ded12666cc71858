/*
 * Takes the frames of one device through orientation, masking and noise correction, then gives
 * them to one evaluator, to either of two while a new one takes over, or to a whole list side by
 * side. The mode decides which way a frame goes, and mutex_ is held for the whole of it, so
 * settings wait for the frame in work. What is remembered of the hands between frames lives in
 * memories_, whose first entry serves the single evaluator and passes to its successor. Finished
 * results are counted, and the confidences are published under a second, short lock.
 */
#include "tracking/hand_tracker/HandTrackerImpl.h"

#include <algorithm>
#include <future>
#include <stdexcept>

#include "foundation/log/Logger.h"
#include "tracking/hand_tracker/HandOutput.h"

namespace zell {
namespace {

// A missing setting counts as an empty object. The constructor calls this while it sets up its
// members, so a wrong type keeps the tracker from being made.
JsonValue auto_exposure_settings(const Config& config) {
  const JsonValue settings = config.Get("auto_exposure_config", JsonValue(JsonValue::Hash{}));
  if (!settings.IsHash()) throw std::runtime_error("The setting auto_exposure_config is no object");
  return settings;
}

// A device without support overrules the settings. Without a setting, only desktop mode has auto
// exposure on.
bool wants_auto_exposure(const CaptureDevice& device, TrackingMode mode, const Config& config) {
  if (!device.supports_auto_exposure()) return false;
  switch (mode) {
    case TrackingMode::Hmd:
      return config.Get("auto_exposure_hmd_enabled", false);
    case TrackingMode::Desktop:
      return config.Get("auto_exposure_desktop_enabled", true);
    case TrackingMode::Screentop:
      return config.Get("auto_exposure_screentop_enabled", false);
  }
  return false;
}

// A device that has no calibration yet is treated like one with the legacy image order. The choice
// is made once; later changes of orientation only switch the operation on or off.
std::unique_ptr<IPreProcessingOperation> make_orientation(const CaptureDevice& device, const Config& config) {
  const bool inverted = config.GetString("camera_orientation", "normal") == "inverted";
  const auto calibration = device.get_calibration();
  if (calibration && !calibration->uses_legacy_image_order()) return std::make_unique<ImageSwap>(inverted);
  return std::make_unique<Reorient>(inverted);
}

// The position in the array is the hand count, with the last place for three and more, as finish
// looks them up.
std::array<StatsCounter::Counter*, 4> hand_counters() {
  StatsCounter& counters = StatsCounter::instance();
  return {&counters.counter("device::hands-0"), &counters.counter("device::hands-1"),
          &counters.counter("device::hands-2"), &counters.counter("device::hands->2")};
}

}  // namespace

// The exposure controller is built even when auto exposure is off, because
// set_auto_exposure_enabled can turn it on later. One memory exists from the start, so
// memories_[0] is valid before any evaluator arrives.
HandTrackerImpl::HandTrackerImpl(const std::shared_ptr<CaptureDevice>& device, TrackingMode mode,
                                 ExposureCallback on_exposure_change, const Config& config)
    : processor_(config.Get("use_squishy_hands", true)),
      hand_counts_(hand_counters()),
      memories_(1),
      auto_exposure_(device, std::move(on_exposure_change), auto_exposure_settings(config), mode == TrackingMode::Hmd),
      auto_exposure_enabled_(wants_auto_exposure(*device, mode, config)),
      orientation_(make_orientation(*device, config)),
      noise_correction_(config.Get("use_noise_correction", false) ? std::make_unique<NoiseCorrection>() : nullptr) {
  ZELL_LOG(console, info, "Constructing HandTrackerImpl");
  if (auto_exposure_enabled_)
    ZELL_LOG(console, info, "Enabling Auto-Exposure");
  else
    device->reset_exposure();
}

void HandTrackerImpl::preprocess(ImageFrame& frame) {
  const MutexLock lock(mutex_);
  // Turning comes before masking, so the mask applies to the image as the evaluators see it.
  if (orientation_->enabled) orientation_->apply(frame);
  image_mask_.apply(frame);
  if (noise_correction_) noise_correction_->apply(frame);
}

std::vector<kr::TrackingHands> HandTrackerImpl::process(const FrameInfo& info, const Frames& frames,
                                                        const std::shared_ptr<const Calibration>& calibration) {
  const MutexLock lock(mutex_);
  // Only a lone frame is checked for darkness, since a subtraction set contains dark frames on
  // purpose.
  if (frames.empty() || (frames.size() == 1 && frames[0]->is_dark())) return {};
  switch (mode_) {
    case Mode::Idle:
      return {};
    case Mode::Single:
      return run_current(info, frames, calibration);
    case Mode::HandOver:
      // is_turn_of_pending also advances the frame counter, so it must be called just once for a
      // frame.
      return is_turn_of_pending(frames) ? try_pending(info, frames, calibration)
                                        : run_current(info, frames, calibration);
    case Mode::MultiModel:
      return run_all(info, frames, calibration);
  }
  throw std::runtime_error("Unrecognised tracker mode: " + std::to_string(static_cast<int>(mode_)));
}

std::vector<kr::TrackingHands> HandTrackerImpl::run_current(const FrameInfo& info, const Frames& frames,
                                                            const std::shared_ptr<const Calibration>& calibration) {
  // Frames that don't fit leave before their time is recorded, so they don't count towards the
  // frame rate.
  if (!fits(*current_, frames)) return {};
  frame_times_.record(info.timestamp);
  const FrameInput input{info, frames, calibration, frame_times_.rate()};
  FrameProcessor::Result result = processor_.run(*current_, input, memories_[0]);
  adjust_exposure(input, result.patches);
  // set_evaluator and try_pending compare against this count. It must be read before the hands are
  // moved out in the next line.
  current_hand_count_ = result.hands.hand_count;
  return finish(std::move(result.hands));
}

// Whether this frame goes to the evaluator that wants to take over: every third does, unless only one of the two can
// work on such frames.
bool HandTrackerImpl::is_turn_of_pending(const Frames& frames) {
  const int32_t earlier_frames = hand_over_.frames++;
  // The counter is read before it goes up, so frames 0, 3, 6 and so on go to the pending
  // evaluator, beginning with the very first.
  if (frame_subtraction_mode() != EitherOfBoth) return earlier_frames % 3 == 0;
  // The two want different frames here, so the frame's own kind decides. If the current evaluator
  // wants sets of three, a single frame goes to the pending one.
  return frames.size() != (current_->usesFrameSubtraction() ? 3 : 1);
}

// The new evaluator goes on with the hands of the old one as soon as it sees as many, and anyway on its 11th try.
std::vector<kr::TrackingHands> HandTrackerImpl::try_pending(const FrameInfo& info, const Frames& frames,
                                                            const std::shared_ptr<const Calibration>& calibration) {
  if (!fits(*pending_, frames)) return {};
  // The rate comes from the frames recorded so far. This frame's time is recorded further down,
  // only if the takeover succeeds.
  const FrameInput input{info, frames, calibration, frame_times_.rate()};
  HandMemory memory = memories_[0];  // a try that fails must leave no mark on the hands
  FrameProcessor::Result result = processor_.run(*pending_, input, memory);
  // Exposure follows the pending evaluator's patches even when the try fails.
  adjust_exposure(input, result.patches);
  // The count of tries goes up only when too few hands are seen. With two hands tracked and one
  // seen here, ten tries return nothing and the next one takes over. If the current evaluator has
  // lost its hands meanwhile, the next try succeeds at once.
  if (result.hands.hand_count < current_hand_count_ && ++hand_over_.tries <= 10) return {};

  frame_times_.record(info.timestamp);
  memories_[0] = std::move(memory);
  // The move destroys the old evaluator and leaves pending_ empty, as it must be outside hand-over
  // mode.
  current_ = std::move(pending_);
  mode_ = Mode::Single;
  return finish(std::move(result.hands));
}

std::vector<kr::TrackingHands> HandTrackerImpl::run_all(const FrameInfo& info, const Frames& frames,
                                                        const std::shared_ptr<const Calibration>& calibration) {
  frame_times_.record(info.timestamp);
  const FrameInput input{info, frames, calibration, frame_times_.rate()};
  // Must come before the runs start, since they hold references to the elements and a resize could
  // move them. At least one element stays even for an empty list, because finish reads the first.
  memories_.resize(std::max<size_t>(multi_model_evaluators_.size(), 1));

  // When one throws, the others still come to their end before the exception leaves.
  std::vector<std::future<kr::TrackingHands>> runs;
  runs.reserve(multi_model_evaluators_.size());
  for (size_t i = 0; i < multi_model_evaluators_.size(); ++i) {
    IEvaluator& evaluator = *multi_model_evaluators_[i];
    // Logged here and not inside the run, because the flag is guarded by mutex_, which this thread
    // holds. The run itself gives an empty record, so that results still match the list of
    // evaluators by position.
    if (!fits(evaluator, frames)) log_unfit_frames();
    // The runs use processor_ at the same time, each with its own evaluator and memory. The local
    // input may be captured by reference because runs is declared after it, and so is destroyed,
    // and waits, before input goes.
    runs.push_back(std::async(std::launch::async, [this, &input, &evaluator, &memory = memories_[i]] {
      return fits(evaluator, input.frames) ? processor_.run(evaluator, input, memory).hands
                                           : no_hands(input.info, input.frame_rate);
    }));
  }
  std::vector<kr::TrackingHands> results;
  results.reserve(runs.size());
  // Collects in list order, whichever run ends first. If several throw, the earliest in the list
  // is the one that comes through.
  for (auto& run : runs) results.push_back(run.get());
  return finish(std::move(results));
}

void HandTrackerImpl::log_unfit_frames() {
  if (!unfit_frames_logged_)
    ZELL_LOG(console, warning, "A model with frame subtraction gets no hands in multi-model mode");
  unfit_frames_logged_ = true;
}

void HandTrackerImpl::adjust_exposure(const FrameInput& input, const std::vector<Tensor>& patches) {
  // Exposure is left alone as soon as either evaluator of a hand-over wants subtraction sets. Past
  // this check a frame must come alone.
  if (!auto_exposure_enabled_ || frame_subtraction_mode() != SingleFrames) return;
  if (input.frames.size() > 1)
    throw std::runtime_error(
        "Multiple frames provided to auto exposure controller despite frame subtraction being off");
  auto_exposure_.update(*input.frames[0], patches, input.info.frame_id);
}

std::vector<kr::TrackingHands> HandTrackerImpl::finish(kr::TrackingHands result) {
  std::vector<kr::TrackingHands> results;
  results.push_back(std::move(result));
  return finish(std::move(results));
}

// Counts once for each result, so a frame run through three evaluators counts three times. A
// result with five hands goes to the last counter. With several evaluators, the published
// confidences are those of the first.
std::vector<kr::TrackingHands> HandTrackerImpl::finish(std::vector<kr::TrackingHands> results) {
  for (const kr::TrackingHands& result : results) ++*hand_counts_[std::min<uint32_t>(result.hand_count, 3)];
  const MutexLock lock(confidences_mutex_);
  confidences_ = memories_[0].confidences;
  return results;
}

// The evaluator must not be null, as later frames use it unchecked. Without tracked hands it takes
// over at once. Otherwise it waits as pending, replaces one that was already waiting, and starts
// with fresh counts.
void HandTrackerImpl::set_evaluator(std::unique_ptr<IEvaluator> evaluator) {
  const MutexLock lock(mutex_);
  const bool sees_hands = current_hand_count_ != 0;
  (sees_hands ? pending_ : current_) = std::move(evaluator);
  if (!sees_hands) pending_.reset();
  hand_over_ = {};
  mode_ = sees_hands ? Mode::HandOver : Mode::Single;
}

bool HandTrackerImpl::has_evaluator() const {
  const MutexLock lock(mutex_);
  return mode_ != Mode::Idle;
}

HandTracker::FrameSubtractionMode HandTrackerImpl::get_frame_subtraction_mode() const {
  const MutexLock lock(mutex_);
  return frame_subtraction_mode();
}

// For callers that already hold mutex_; the public getter locks and then calls this. Idle and
// multi-model mode ask for single frames. pending_ is touched only in hand-over mode, where it is
// set.
HandTracker::FrameSubtractionMode HandTrackerImpl::frame_subtraction_mode() const {
  if (mode_ != Mode::Single && mode_ != Mode::HandOver) return SingleFrames;
  const bool subtracts = current_->usesFrameSubtraction();
  if (mode_ == Mode::HandOver && pending_->usesFrameSubtraction() != subtracts) return EitherOfBoth;
  return subtracts ? SubtractionSets : SingleFrames;
}

void HandTrackerImpl::set_camera_orientation(CameraOrientation orientation,
                                             const std::shared_ptr<CaptureDevice>& device) {
  const MutexLock lock(mutex_);
  refuse_in_multi_model_mode();
  // Automatic leaves the present turning as it is; the other values switch it on for FixedInverted
  // and off for the rest.
  if (orientation != CameraOrientation::Automatic)
    orientation_->enabled = orientation == CameraOrientation::FixedInverted;
  device->set_camera_orientation(orientation);
  // Read after the device has its new orientation. The pending evaluator gets the calibration too,
  // so that it fits when it takes over.
  const auto calibration = device->get_calibration();
  for (IEvaluator* evaluator : {current_.get(), pending_.get()})
    if (evaluator) evaluator->setCameraCalibration(calibration);
}

void HandTrackerImpl::set_image_mask(const MaskConfig& mask, const std::shared_ptr<const Calibration>& calibration) {
  const MutexLock lock(mutex_);
  image_mask_.configure(mask, calibration);
}

// The values are not stored, so an evaluator set later keeps its own until this is called again.
void HandTrackerImpl::set_classifier_thresholds(float acquire, float release) {
  const MutexLock lock(mutex_);
  refuse_in_multi_model_mode();
  for (IEvaluator* evaluator : {current_.get(), pending_.get()}) {
    if (!evaluator) continue;
    evaluator->setInitThreshold(acquire);
    evaluator->setKillThreshold(release);
  }
}

void HandTrackerImpl::refuse_in_multi_model_mode() const {
  if (mode_ == Mode::MultiModel) throw std::runtime_error("Operation not supported in multi-model mode");
}

// Both values are copied under one lock, so they come from the same frame.
std::pair<float, float> HandTrackerImpl::get_hand_confidences() const {
  const MutexLock lock(confidences_mutex_);
  return confidences_;
}

bool HandTrackerImpl::get_auto_exposure_enabled() const {
  const MutexLock lock(mutex_);
  return auto_exposure_enabled_;
}

// Takes effect with the next frame. Switching off leaves the device at its last exposure.
void HandTrackerImpl::set_auto_exposure_enabled(bool enabled) {
  const MutexLock lock(mutex_);
  auto_exposure_enabled_ = enabled;
}

void HandTrackerImpl::enter_multi_model_mode(Evaluators evaluators) {
  const MutexLock lock(mutex_);
  // The one that was about to take over is the one that others already take for the device's evaluator.
  if (pending_) current_ = std::move(pending_);
  multi_model_evaluators_ = std::move(evaluators);
  mode_ = Mode::MultiModel;
}

void HandTrackerImpl::exit_multi_model_mode() {
  const MutexLock lock(mutex_);
  multi_model_evaluators_.clear();
  // set_evaluator may have left the mode already, and then its choice of mode must stand. The
  // first memory is kept, so the single evaluator goes on from there.
  if (mode_ == Mode::MultiModel) mode_ = current_ ? Mode::Single : Mode::Idle;
}

bool HandTrackerImpl::is_multi_model_mode() const {
  const MutexLock lock(mutex_);
  return mode_ == Mode::MultiModel;
}

void HandTrackerImpl::set_model_evaluation_paused(bool) {
  ZELL_LOG(console, warning, "Model evaluation cannot be paused on production builds.");
}

}  // namespace zell
