/*
 * Stands between the threads that control a camera device and the one thread that tracks hands in
 * its frames. Callers change things by posting messages, by leaving camera requests or by storing
 * values under state_mutex_, and start hands the runner to a FrameLoop on the tracking thread. A
 * new model goes through update_evaluator, which picks one, and install, which puts it in place
 * while evaluator_ticket_ keeps frames out. Recordings have a mutex of their own, which is never
 * held while files open or close.
 */
#include "tracking/runner/TrackingRunner.h"

#include <fmt/format.h>

#include <stdexcept>
#include <utility>

#include "foundation/json/SaturatingCast.h"
#include "foundation/log/Logger.h"
#include "foundation/metrics/StatsCounter.h"
#include "tracking/hand_tracker/HandTracker.h"
#include "tracking/runner/FrameLoop.h"
#include "tracking/runner/HeadPoseEstimator.h"
#include "tracking/runner/Listener.h"
#include "tracking/runner/Messages.h"
#include "tracking/runner/ResourceCreator.h"

namespace zell {

using namespace tracking_runner;

namespace {

TrackingRunner::DeviceDescription describe(const CaptureDevice& device) {
  return {.model = device.get_device_type(),
          .serial = device.get_serial_number(),
          .firmware = device.get_firmware_version(),
          .resolution = device.get_camera_resolution(),
          .camera_count = device.get_camera_count(),
          .usb_speed = device.get_usb_speed()};
}

}  // namespace

// The parameter capture_device is empty once its member is set, so everything after that reads
// capture_device_. The members that do so must be declared after it.
TrackingRunner::TrackingRunner(Config& config, Listener& listener, uint32_t device_id,
                               std::shared_ptr<CaptureDevice> capture_device, CameraOrientation orientation,
                               const MaskConfig& mask, UIThreadRegistry& registry,
                               const std::shared_ptr<ResourceCreator>& creator)
    : listener_(listener),
      resource_creator_(creator),
      capture_device_(std::move(capture_device)),
      device_(describe(*capture_device_)),
      settings_(ReadRunnerSettings(config, *capture_device_)),
      camera_orientation_(orientation),
      device_ids_{device_id},
      tracking_mode_(capture_device_->get_default_tracking_mode()),
      mask_config_(mask),
      head_pose_estimator_(makeHeadPoseEstimator(capture_device_, registry)) {
  const TrackingMode mode = tracking_mode();
  ZELL_LOG(console, info, "Created TrackingRunner, default mode {}", to_string(mode));
  // Holds a bare pointer to the runner, so the hand tracker mustn't call it after the runner is
  // gone. It only leaves a request and doesn't touch the camera itself.
  const auto adjust_exposure = [this](float step) {
    camera_settings_.request(&CameraSettings::Requests::exposure_adjustment, step);
  };
  hand_tracker_ = resource_creator_->createHandTracker(capture_device_, adjust_exposure, mode, config);
  hand_tracker_->set_camera_orientation(orientation, capture_device_);
  // Fills in the calibration and its origin transforms before any other thread can ask for them.
  refresh_calibration();
}

TrackingRunner::~TrackingRunner() {
  ZELL_LOG(console, info, "Destruct TrackingRunner.");
  // Joins the tracking thread while all members still exist, since the frame loop works on them.
  end();
  ZELL_LOG(console, info, "Device tracker destructed.");
}

void TrackingRunner::start() {
  State constructed = State::Constructed;
  // The exchange lets one caller through, even when two call at once; the others find another
  // state and throw.
  if (!state_.compare_exchange_strong(constructed, State::Idle))
    throw std::runtime_error("Tried to start a runner that was already started");
  // Comes before the thread starts, so that the listener hears of the idle state before anything
  // the frame loop reports.
  listener_.onStatusChanged(first_device_id(), MessageType::Stop, *this);
  tracking_thread_ = std::jthread([this] { FrameLoop(*this).run(); });
}

// May be called again, as the destructor does: the thread is joined once, and for a runner that
// never started the message just stays in the queue. The tracking thread mustn't call this,
// because it would wait for itself.
void TrackingRunner::end() {
  postMessage(std::make_shared<ControlMessage<MessageType::Exit>>());
  if (tracking_thread_.joinable()) tracking_thread_.join();
}

void TrackingRunner::postMessage(std::shared_ptr<Message> message) {
  messages_.push(std::move(message));
}

// Like the getters below, this returns a copy made under the lock, since the value may be replaced
// right afterwards. Code that holds state_mutex_ reads the members directly, as pose_context does.
TrackingMode TrackingRunner::tracking_mode() const {
  const MutexLock lock(state_mutex_);
  return tracking_mode_;
}

MaskConfig TrackingRunner::image_mask() const {
  const MutexLock lock(state_mutex_);
  return mask_config_;
}

std::optional<std::string> TrackingRunner::status_message() const {
  const MutexLock lock(state_mutex_);
  return status_message_;
}

std::shared_ptr<const Calibration> TrackingRunner::calibration() const {
  const MutexLock lock(state_mutex_);
  return calibration_;
}

std::vector<std::string> TrackingRunner::getRequestedHints() const {
  const MutexLock lock(state_mutex_);
  return model_request_.hints;
}

std::vector<std::string> TrackingRunner::getActiveHints() const {
  const MutexLock lock(state_mutex_);
  return active_hints_;
}

std::vector<Model> TrackingRunner::getModelInfo() const {
  const MutexLock lock(state_mutex_);
  return running_models_;
}

// Camera values are left as requests under the member that names them. True doesn't say that the
// camera has taken the value, here and in the setters below.
bool TrackingRunner::setGain(double gain) {
  camera_settings_.request(&CameraSettings::Requests::gain, SaturatingCast<int32_t>(gain));
  return true;
}

bool TrackingRunner::setExposure(int64_t exposure, bool force) {
  camera_settings_.request(&CameraSettings::Requests::exposure, CameraSettings::Exposure{exposure, force});
  return true;
}

bool TrackingRunner::setPulseWidth(int64_t pulse_width) {
  camera_settings_.request(&CameraSettings::Requests::pulse_width, pulse_width);
  return true;
}

bool TrackingRunner::setFPS(double fps) {
  // An unsupported rate is turned down at once and leaves no request.
  if (!capture_device_->is_valid_fps(fps)) return false;
  camera_settings_.request(&CameraSettings::Requests::fps, fps);
  return true;
}

bool TrackingRunner::setDeviceTransform(const Matrix4f& transform, int32_t origin) {
  if (!capture_device_->is_device_transform_configurable())
    throw std::runtime_error("Cannot set device tranform for this type of device.");
  const auto calibration = this->calibration();
  if (!calibration) throw std::runtime_error("Cannot set device transform: device calibration not found");
  // The device takes transforms for its native origin, so one given for that origin needs no
  // conversion.
  if (origin == calibration->get_native_origin()) return capture_device_->set_device_transform(transform);

  // For any other origin, the calibration's conversion is multiplied in on the right; the order
  // matters, as matrix products don't commute.
  const auto to_origin = calibration->get_transform_to_origin(origin);
  if (!to_origin) throw std::runtime_error("Cannot set device transform: no conversion from specified origin");
  return capture_device_->set_device_transform(transform * *to_origin);
}

bool TrackingRunner::unsetDeviceTransform() {
  if (!capture_device_->is_device_transform_configurable())
    throw std::runtime_error("Cannot unset device tranform for this type of device.");
  return capture_device_->unset_device_transform();
}

std::pair<float, float> TrackingRunner::getHandConfidences() const {
  return hand_tracker_->get_hand_confidences();
}

// An evaluator built with custom thresholds takes new ones directly. Otherwise a reload carries
// them, and every call posts another one until such an evaluator is installed.
void TrackingRunner::setClassifierThresholds(float init, float kill) {
  if (custom_thresholds_) return hand_tracker_->set_classifier_thresholds(init, kill);
  auto reload = std::make_shared<ReloadMessage>();
  reload->classifier_thresholds = {{"init_threshold", init}, {"kill_threshold", kill}};
  postMessage(std::move(reload));
}

bool TrackingRunner::setModel(const std::string& archive_name) {
  ZELL_LOG(console, info, "Setting capture device {} model preference to {}", first_device_id(), archive_name);
  {
    const MutexLock lock(state_mutex_);
    // Stored before the message is posted, so that whoever handles the reload finds the new name.
    // An empty name allows all archives again.
    model_request_.archive_name = archive_name;
  }
  auto reload = std::make_shared<ReloadMessage>();
  // The message has no field for the archive, so nothing in it would show a difference.
  reload->force = true;
  postMessage(std::move(reload));
  return true;
}

// The evaluators are built on the caller's thread, and the message is posted only when all of them
// exist. One bad entry therefore leaves the running model as it is, and the caller gets the reason
// as a std::runtime_error, whatever type was thrown inside.
void TrackingRunner::enableMultiModelMode(const std::vector<MultiModelEntry>& entries) try {
  std::vector<std::unique_ptr<IEvaluator>> evaluators;
  for (const MultiModelEntry& entry : entries) {
    const auto manager = resource_creator_->createSpecificModelManager(entry.archive_name);
    const auto models = manager->getPlatformModels(GetModelRequirements(*capture_device_, tracking_mode()));
    if (models.empty()) throw std::invalid_argument(fmt::format("Model {} does not exist", entry.archive_name));
    evaluators.push_back(resource_creator_->createEvaluator(capture_device_->get_calibration(), models.front(), {},
                                                            entry.bone_length_correction));
    // Checked after the push, so the null evaluator is in the vector, but the exception discards
    // it along with the others.
    if (!evaluators.back()) throw std::invalid_argument(fmt::format("Model {} incompatible", entry.archive_name));
  }
  postMessage(std::make_shared<EnableMultiModelModeMessage>(std::move(evaluators), entries));
} catch (const std::exception& error) {
  throw std::runtime_error(fmt::format("Couldn't enable multi-model: {}", error.what()));
}

void TrackingRunner::disableMultiModelMode() {
  postMessage(std::make_shared<ControlMessage<MessageType::DisableMultiModelMode>>());
}

bool TrackingRunner::isRecording() const {
  const MutexLock lock(recorder_mutex_);
  return recorder_ != nullptr;
}

// Opening and closing files is slow, so both happen without the lock. That lets another call get
// in between, which is why the check for a running recording is made twice.
void TrackingRunner::startRecording(const RecordingSettings& settings, bool pause_tracking) {
  const auto refuse_second = [this]() ZELL_REQUIRES(recorder_mutex_) {
    if (recorder_) throw std::runtime_error("TrackingRunner is already recording");
  };
  std::unique_ptr<Recorder> ended;
  {
    const MutexLock lock(recorder_mutex_);
    refuse_second();
    ended = std::move(ended_recorder_);
  }
  ended.reset();  // no file is opened that is still being closed
  auto recorder = std::make_unique<Recorder>(capture_device_, settings);
  const MutexLock lock(recorder_mutex_);
  // When another call was faster, this throws. The lock, declared last, is released first, and
  // only then does the unused recorder close its file.
  refuse_second();
  pause_tracking_while_recording_ = pause_tracking;
  recorder_ = std::move(recorder);
}

std::vector<RecordingInfo> TrackingRunner::stopRecording() {
  std::unique_ptr<Recorder> recorder;
  {
    const MutexLock lock(recorder_mutex_);
    // Taken out under the lock, so that of two calls at once one gets the recordings and the other
    // throws. isRecording is false from here on, while the files are still being closed below.
    recorder = std::move(recorder_);
  }
  if (!recorder) throw std::runtime_error("TrackingRunner is not recording");
  return recorder->stop();
}

// Tries the candidates from best to worst until one can be both built and installed. False means
// that none could, and the models, active hints and mode recorded here stay as they were.
bool TrackingRunner::update_evaluator(TrackingMode mode, const StageParameters& thresholds) {
  ModelRequest request;
  std::optional<Model> running;
  {
    const MutexLock lock(state_mutex_);
    // A copy, so that a setModel during the slow search can't change the request halfway.
    request = model_request_;
    // Only a single running model can be kept. New thresholds need a new evaluator even for the
    // same model, and after multi-model mode there is no one model to compare with.
    if (thresholds.empty() && running_models_.size() == 1) running = running_models_.front();
  }
  ZELL_LOG(console, debug, "Requested hints:");
  for (const std::string& hint : request.hints) ZELL_LOG(console, debug, "- {}", hint);

  const auto manager = request.archive_name.empty()
                           ? resource_creator_->createModelManager()
                           : resource_creator_->createSpecificModelManager(request.archive_name);
  std::vector<Model> candidates = manager->getPlatformModels(GetModelRequirements(*capture_device_, mode));
  const auto make_evaluator = [&](const Model& model) {
    return resource_creator_->createEvaluator(capture_device_->get_calibration(), model, thresholds, std::nullopt);
  };
  while (auto choice = ChooseModel(candidates, *capture_device_, request, running, make_evaluator)) {
    // The rejected model has left the candidates, so the next round offers the one after it.
    if (!install(std::move(*choice), mode, !thresholds.empty())) continue;
    // Called after install has let go of the ticket, so the listener doesn't hold up frames.
    listener_.onTrackingModeChanged(first_device_id(), mode, *this);
    return true;
  }
  return false;
}

// Between two frames, so that no frame meets the new device settings with the old model or the other way round.
bool TrackingRunner::install(ModelChoice choice, TrackingMode mode, bool custom_thresholds) {
  const TicketLock frames(evaluator_ticket_);
  // Comes first because it can fail: the old evaluator is then still in place. It is also needed
  // when the model stays, as the hints may ask for other device settings.
  if (!capture_device_->applySelectionAttributes(choice.attributes)) {
    ZELL_LOG(console, error, "Failed to apply selection attributes to capture device");
    return false;
  }
  std::vector<Model> models;
  // Without an evaluator the running model stays, and so do its entry in running_models_ and
  // custom_thresholds_, which describes the installed evaluator.
  if (choice.evaluator) {
    // Read before the evaluator is moved away.
    models.push_back(choice.evaluator->getModel());
    hand_tracker_->set_evaluator(std::move(choice.evaluator));
    custom_thresholds_ = custom_thresholds;
  }
  {
    const MutexLock lock(state_mutex_);
    // The swaps leave the old lists in local variables, which are freed after the lock.
    if (!models.empty()) running_models_.swap(models);
    active_hints_.swap(choice.hints);
    tracking_mode_ = mode;
  }
  hand_tracker_->set_camera_orientation(camera_orientation_, capture_device_);
  // Must precede the mask, which is set with the calibration stored here. It locks state_mutex_
  // itself and so stands outside the block above.
  refresh_calibration();
  hand_tracker_->set_image_mask(image_mask(), calibration());
  return true;
}

std::vector<uint32_t> TrackingRunner::device_ids() const {
  const MutexLock lock(state_mutex_);
  return device_ids_;
}

// Relies on device_ids_ never being empty; the constructor puts the first one in.
uint32_t TrackingRunner::first_device_id() const {
  const MutexLock lock(state_mutex_);
  return device_ids_.front();
}

// The device is asked before the lock is taken, so a slow answer doesn't block other users of the
// state. The calibration and its transforms are read under one lock and fit together, because
// refresh_calibration also writes them under one.
TrackingRunner::PoseContext TrackingRunner::pose_context() const {
  PoseContext context;
  context.device_transform = capture_device_->get_device_transform();
  context.device_model = capture_device_->get_device_type();
  const MutexLock lock(state_mutex_);
  context.calibration = calibration_;
  context.origin_transforms = origin_transforms_;
  context.tracking_mode = tracking_mode_;
  return context;
}

void TrackingRunner::refresh_calibration() {
  const auto calibration = capture_device_->get_calibration();
  // A device without a calibration at the moment leaves the earlier one in use.
  if (!calibration) return;
  std::array<Matrix4f, 2> transforms;
  // The origins serve as indexes, so both must be below 2. One without a conversion gets the
  // identity, which changes nothing.
  for (const int32_t origin : {OriginZellLegacy, OriginCamZero})
    transforms[static_cast<size_t>(origin)] =
        calibration->get_transform_to_origin(origin).value_or(Matrix4f::Identity());
  const MutexLock lock(state_mutex_);
  calibration_ = calibration;
  origin_transforms_ = transforms;
  // Dropped because it would belong to the earlier calibration.
  undistortion_table_ = nullptr;
}

void TrackingRunner::report_broken_device(const std::string& missing_data, const char* counter) {
  // The exchange sets the flag and returns its old value, so while it is set, further calls
  // neither log, count nor tell the listener, even from two threads at once.
  if (broken_device_reported_.exchange(true)) return;
  ZELL_LOG(console, error, "Broken device detected, missing {}", missing_data);
  ++StatsCounter::instance().counter(counter);
  listener_.onBrokenDeviceDetected(first_device_id());
}

}  // namespace zell
