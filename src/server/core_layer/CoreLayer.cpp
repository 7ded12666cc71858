#include "server/core_layer/CoreLayer.h"

#include <algorithm>
#include <exception>
#include <stdexcept>
#include <string_view>
#include <utility>

#include "foundation/config/ResourceManager.h"
#include "foundation/log/Logger.h"
#include "tracking/model/ModelManager.h"
#include "tracking/runner/Messages.h"
#include "tracking/runner/ModelChoice.h"
#include "tracking/runner/ResourceCreator.h"

namespace zell {
namespace {

constexpr std::chrono::milliseconds kLongestWait{50};
constexpr int kMostFailures = 3;
constexpr size_t kMostLoggedHints = 20;

const RunnerSet::Runner& Require(const RunnerSet::Runner& runner) {
  if (!runner) throw std::runtime_error("Device ID is invalid");
  return runner;
}

const RunnerSet::Runner& Require(const RunnerSet::Runner& runner, uint32_t id) {
  if (!runner) throw std::runtime_error(fmt::format("Could not find tracking runner with id: {}", id));
  return runner;
}

}  // namespace

CoreLayer::RunnerFactory CoreLayer::defaultRunnerFactory() {
  return [](auto&&... arguments) {
    return std::make_unique<TrackingRunner>(std::forward<decltype(arguments)>(arguments)...,
                                            std::make_shared<TrackingRunner::ResourceCreator>());
  };
}

// The client layer sends each new device its orientation and mask.
CoreLayer::CoreLayer(Config& config, IDeviceLayer& devices, UIThreadRegistry& registry, RunnerFactory make_runner)
    : devices_(devices),
      mounting_(config),
      reports_(core_out_, devices, mounting_),
      runners_(devices, reports_, core_out_,
               [this, &config, &registry, make = std::move(make_runner)](uint32_t id,
                                                                         std::shared_ptr<CaptureDevice> device) {
                 return make(config, reports_, id, std::move(device), CameraOrientation::FixedNormal, {}, registry);
               }) {}

CoreLayer::~CoreLayer() {
  stop();
}

void CoreLayer::start() {
  devices_.AddListener(this);
  input_thread_ = std::jthread([this](const std::stop_token& stop) { InputEventLoop(stop); });
}

void CoreLayer::stop() {
  if (!input_thread_.joinable()) return;
  devices_.RemoveListener(this);
  input_thread_ = {};
  runners_.clear();
}

std::shared_ptr<CoreEventOut> CoreLayer::get_next_event(std::chrono::milliseconds timeout) {
  return core_out_.pop(timeout);
}

void CoreLayer::push_event(std::shared_ptr<CoreEventIn> event) {
  core_in_.push(std::move(event));
}

// ---- Commands of the client layer ----

void CoreLayer::InputEventLoop(const std::stop_token& stop) {
  reports_.onDeviceInfoChanged();  // there may be devices already
  for (int failures = 0; failures < kMostFailures && !stop.stop_requested();) {
    try {
      if (reports_.take_device_info_change()) runners_.update();
      const auto event = core_in_.pop(kLongestWait);
      if (!event) continue;
      event->accept(*this);
      failures = 0;
    } catch (const std::exception& error) {
      ZELL_LOG(console, error, "Core Layer loop exception: {} - Attempt count: {}", error.what(), failures++);
    }
  }
}

void CoreLayer::process(const ConfigureTracking& event) {
  using namespace tracking_runner;
  const auto runner = runners_.find_serving(event.device_id);
  if (!runner) return;
  const auto post = [&runner]<typename Message>(std::shared_ptr<Message> message) { runner->postMessage(message); };
  if (event.tracking_mode || event.model_id) {
    auto reload = std::make_shared<ReloadMessage>();
    reload->tracking_mode = event.tracking_mode;
    reload->model_id = event.model_id;
    post(reload);
  }
  if (event.camera_orientation) post(std::make_shared<CameraOrientationMessage>(*event.camera_orientation));
  if (event.images_on) post(std::make_shared<ImagesOnMessage>(*event.images_on));
  if (event.image_mask) post(std::make_shared<ImageMaskMessage>(*event.image_mask));
  if (event.auto_exposure_enabled) post(std::make_shared<AutoexposureEnabledMessage>(*event.auto_exposure_enabled));
  if (event.frame_subtraction) {  // the choice of the model reads the setting itself
    auto reload = std::make_shared<ReloadMessage>();
    reload->force = true;
    post(reload);
  }
  if (event.frame_rate) post(std::make_shared<FramerateMessage>(*event.frame_rate));
  if (event.isp_enabled) post(std::make_shared<ISPEnabledMessage>(*event.isp_enabled));
  if (event.model_evaluation_paused)
    post(std::make_shared<ModelEvaluationPausedMessage>(*event.model_evaluation_paused));
  if (event.fiducial_tracking) post(std::make_shared<FiducialTrackerStateMessage>(*event.fiducial_tracking));
}

void CoreLayer::process(const AggregateHintsUpdate& event) {
  // Many clients can have many of them.
  for (size_t i = 0; i < std::min(event.hints.size(), kMostLoggedHints); ++i)
    ZELL_LOG(console, info, "Hint received in core layer: {}", std::string_view(event.hints[i]).substr(0, 100));
  if (event.hints.size() > kMostLoggedHints)
    ZELL_LOG(console, info, "Hints received in core layer: {}", event.hints.size());
  if (const auto runner = runners_.find_serving(event.device_id)) {
    auto reload = std::make_shared<tracking_runner::ReloadMessage>();
    reload->hints = event.hints;
    runner->postMessage(std::move(reload));
  }
}

void CoreLayer::process(const ClassifierThresholdsCoreEvent& event) try {
  Require(runners_.find_serving(event.device_id))
      ->setClassifierThresholds(event.thresholds.init, event.thresholds.kill);
} catch (const std::exception& error) {
  ZELL_LOG(console, error, "SetClassifierThresholds Event Process Failure: {}", error.what());
}

// ---- Control requests ----

std::optional<uint32_t> CoreLayer::getDefaultDeviceId() {
  const auto ids = devices_.GetDeviceIds();
  return ids.empty() ? std::nullopt : std::optional(ids.front());
}

std::optional<double> CoreLayer::getGain(uint32_t id) {
  const auto runner = runners_.find(id);
  return runner ? std::optional(runner->getGain()) : std::nullopt;
}

bool CoreLayer::setGain(uint32_t id, double gain) {
  const auto runner = runners_.find(id);
  return runner && runner->setGain(gain);
}

std::optional<int64_t> CoreLayer::getExposure(uint32_t id) {
  const auto runner = runners_.find(id);
  return runner ? runner->getExposure() : std::nullopt;
}

bool CoreLayer::setExposure(uint32_t id, int64_t nanoseconds, bool force) {
  const auto runner = runners_.find(id);
  return runner && runner->setExposure(nanoseconds, force);
}

std::optional<int64_t> CoreLayer::getPulseWidth(uint32_t id) {
  const auto runner = runners_.find(id);
  return runner ? runner->getPulseWidth() : std::nullopt;
}

bool CoreLayer::setPulseWidth(uint32_t id, int64_t nanoseconds) {
  const auto runner = runners_.find(id);
  return runner && runner->setPulseWidth(nanoseconds);
}

std::optional<double> CoreLayer::getFPS(uint32_t id) {
  const auto runner = runners_.find(id);
  return runner ? runner->getFPS() : std::nullopt;
}

bool CoreLayer::setFPS(uint32_t id, double fps) {
  const auto runner = runners_.find(id);
  if (!runner || !runner->setFPS(fps)) return false;
  core_out_.push(std::make_shared<FramerateUpdate>(id, fps));
  return true;
}

bool CoreLayer::setImmersed(uint32_t id, bool immersed) {
  return Require(runners_.find(id))->setImmersed(immersed);
}

bool CoreLayer::setDeviceTransform(uint32_t id, const Matrix4f& transform, int32_t origin) {
  return Require(runners_.find(id))->setDeviceTransform(transform, origin);
}

bool CoreLayer::unsetDeviceTransform(uint32_t id) {
  return Require(runners_.find(id))->unsetDeviceTransform();
}

std::shared_ptr<const Calibration> CoreLayer::getCalibration(uint32_t id) {
  const auto runner = runners_.find(id);
  return runner ? runner->getCalibration() : nullptr;
}

MountCorrection CoreLayer::getMountCorrection() {
  return mounting_.get();
}

void CoreLayer::setMountCorrection(const MountCorrection& update) {
  mounting_.merge(update);
  runners_.update();
  mounting_.save();
}

std::vector<std::string> CoreLayer::getRequestedHints(uint32_t id) {
  const auto runner = runners_.find(id);
  return runner ? runner->getRequestedHints() : std::vector<std::string>();
}

std::vector<std::string> CoreLayer::getActiveHints(uint32_t id) {
  const auto runner = runners_.find(id);
  return runner ? runner->getActiveHints() : std::vector<std::string>();
}

std::vector<Model> CoreLayer::getModelInfo(uint32_t id) {
  const auto runner = runners_.find(id);
  return runner ? runner->getModelInfo() : std::vector<Model>();
}

std::vector<Model> CoreLayer::getCandidateModels(uint32_t id, std::optional<TrackingMode> mode) {
  const auto device = devices_.GetDevice(id);
  if (!device) throw std::invalid_argument(fmt::format("No such device: {}", id));
  return ModelManager(*GetResourceManager()).getPlatformModels(GetModelRequirements(*device, mode));
}

bool CoreLayer::setModel(uint32_t id, const std::string& name) {
  if (name.empty()) throw std::runtime_error("Model name is empty");
  return Require(runners_.find(id), id)->setModel(name);
}

std::optional<std::pair<float, float>> CoreLayer::getHandConfidences(uint32_t id) {
  const auto runner = runners_.find(id);
  return runner ? std::optional(runner->getHandConfidences()) : std::nullopt;
}

void CoreLayer::SetClassifierThresholds(uint32_t id, float init, float kill) {
  const auto runner = Require(runners_.find(id));
  try {
    runner->setClassifierThresholds(init, kill);
  } catch (const std::exception& error) {
    ZELL_LOG(console, error, "SetClassifierThresholds Failure: {}", error.what());
    throw;
  }
}

void CoreLayer::startRecording(uint32_t id, const RecordingSettings& settings, bool pause_tracking) {
  Require(runners_.find(id), id)->startRecording(settings, pause_tracking);
}

bool CoreLayer::isRecording(uint32_t id) {
  return Require(runners_.find(id), id)->isRecording();
}

std::vector<RecordingInfo> CoreLayer::stopRecording(uint32_t id) {
  return Require(runners_.find(id), id)->stopRecording();
}

void CoreLayer::enableMultiModelMode(uint32_t id, const std::vector<MultiModelRequest>& models) {
  runners_.enable_multi_model_mode(id, models);
}

void CoreLayer::disableMultiModelMode() {
  runners_.disable_multi_model_mode();
}

}  // namespace zell
