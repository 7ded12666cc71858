// What a tracking runner can be told. It handles its messages in order, between two frames.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "data/CameraOrientation.h"
#include "data/FiducialData.h"
#include "data/MaskConfig.h"
#include "data/TrackingMode.h"
#include "tracking/evaluator/IEvaluator.h"
#include "tracking/evaluator/StageEngine.h"
#include "tracking/runner/TrackingRunner.h"

namespace zell::tracking_runner {

enum class MessageType : int32_t {
  Exit = 0,
  Stop = 1,
  Start = 2,
  Reload = 3,
  CameraOrientation = 4,
  ImageMask = 5,
  ImagesOn = 6,
  AutoexposureEnabled = 7,
  EnableMultiModelMode = 8,
  DisableMultiModelMode = 9,
  Framerate = 10,
  ISPEnabled = 11,
  FiducialsDetected = 12,
  ModelEvaluationPaused = 13,
  FiducialTrackerState = 14
};

// The type tells the class. Nobody changes a message after posting it.
class Message {
 public:
  virtual ~Message() = default;
  virtual MessageType type() const = 0;
};

// A message that says no more than its type, and the base of those that do.
template <MessageType Type>
struct ControlMessage : Message {
  MessageType type() const final { return Type; }
};

// Chooses the model anew when something in here differs from what holds now.
struct ReloadMessage final : ControlMessage<MessageType::Reload> {
  std::optional<TrackingMode> tracking_mode;
  std::optional<std::vector<std::string>> hints;
  std::optional<std::string> model_id;
  std::optional<StageParameters> classifier_thresholds;  // "init_threshold" and "kill_threshold"
  bool force = false;                                    // also when nothing differs
};

struct CameraOrientationMessage final : ControlMessage<MessageType::CameraOrientation> {
  explicit CameraOrientationMessage(CameraOrientation value) : orientation(value) {}
  const CameraOrientation orientation;
};

struct ImageMaskMessage final : ControlMessage<MessageType::ImageMask> {
  explicit ImageMaskMessage(const MaskConfig& value) : mask(value) {}
  const MaskConfig mask;
};

struct ImagesOnMessage final : ControlMessage<MessageType::ImagesOn> {
  explicit ImagesOnMessage(bool value) : enabled(value) {}
  const bool enabled;
};

struct AutoexposureEnabledMessage final : ControlMessage<MessageType::AutoexposureEnabled> {
  explicit AutoexposureEnabledMessage(bool value) : enabled(value) {}
  const bool enabled;
};

struct EnableMultiModelModeMessage final : ControlMessage<MessageType::EnableMultiModelMode> {
  EnableMultiModelModeMessage(std::vector<std::unique_ptr<IEvaluator>> evaluators_,
                              std::vector<TrackingRunner::MultiModelEntry> models_)
      : evaluators(std::move(evaluators_)), models(std::move(models_)) {}
  std::vector<std::unique_ptr<IEvaluator>> evaluators;  // one per model; the runner takes them
  const std::vector<TrackingRunner::MultiModelEntry> models;
};

struct FramerateMessage final : ControlMessage<MessageType::Framerate> {
  explicit FramerateMessage(double value) : fps(value) {}
  const double fps;
};

struct ISPEnabledMessage final : ControlMessage<MessageType::ISPEnabled> {
  explicit ISPEnabledMessage(bool value) : enabled(value) {}
  const bool enabled;
};

struct FiducialsDetectedMessage final : ControlMessage<MessageType::FiducialsDetected> {
  explicit FiducialsDetectedMessage(std::vector<kr::fiducial::Data> value) : detections(std::move(value)) {}
  const std::vector<kr::fiducial::Data> detections;
};

struct ModelEvaluationPausedMessage final : ControlMessage<MessageType::ModelEvaluationPaused> {
  explicit ModelEvaluationPausedMessage(bool value) : paused(value) {}
  const bool paused;
};

struct FiducialTrackerStateMessage final : ControlMessage<MessageType::FiducialTrackerState> {
  explicit FiducialTrackerStateMessage(bool value) : enabled(value) {}
  const bool enabled;
};

}  // namespace zell::tracking_runner
