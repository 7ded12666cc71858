// Turns the frames of one camera device into tracked hands.
#pragma once

#include <memory>
#include <utility>
#include <vector>

#include "calibration/Calibration.h"
#include "cameras/capture/CaptureDevice.h"
#include "data/CameraOrientation.h"
#include "data/FrameInfo.h"
#include "data/HandRecords.h"
#include "data/ImageFrame.h"
#include "data/MaskConfig.h"
#include "tracking/evaluator/IEvaluator.h"

namespace zell {

// The tracking loop of the device owns it. Any thread may call everything here; all but get_hand_confidences wait for
// the frame that is being worked on.
class HandTracker {
 public:
  // One frame, or the three of a set with frame subtraction: dark, lit, dark.
  using Frames = std::vector<std::shared_ptr<const ImageFrame>>;
  using Evaluators = std::vector<std::unique_ptr<IEvaluator>>;

  // Which frames `process` wants.
  enum FrameSubtractionMode { SingleFrames = 0, SubtractionSets = 1, EitherOfBoth = 2 };

  virtual ~HandTracker() = default;

  // One result for each evaluator that ran. Empty without an evaluator, for a dark frame, for as many frames as the
  // evaluator can't work on, and when a new evaluator was tried that does not see enough yet. Failures of an evaluator
  // come through.
  virtual std::vector<kr::TrackingHands> process(const FrameInfo& info, const Frames& frames,
                                                 const std::shared_ptr<const Calibration>& calibration) = 0;
  // Turns and masks the frame in place. Every frame goes through it before `process`.
  virtual void preprocess(ImageFrame& frame) = 0;

  // While hands are tracked, the old evaluator goes on until the new one sees them too.
  virtual void set_evaluator(std::unique_ptr<IEvaluator> evaluator) = 0;
  virtual bool has_evaluator() const = 0;
  virtual FrameSubtractionMode get_frame_subtraction_mode() const = 0;

  // Throws std::runtime_error in multi-model mode, like set_classifier_thresholds.
  virtual void set_camera_orientation(CameraOrientation orientation, const std::shared_ptr<CaptureDevice>& device) = 0;
  virtual void set_image_mask(const MaskConfig& mask, const std::shared_ptr<const Calibration>& calibration) = 0;
  // For finding and for losing a hand.
  virtual void set_classifier_thresholds(float acquire, float release) = 0;

  virtual std::pair<float, float> get_hand_confidences() const = 0;  // left, right; 0 to 1
  virtual bool get_auto_exposure_enabled() const = 0;
  virtual void set_auto_exposure_enabled(bool enabled) = 0;

  // Runs all these evaluators side by side on every frame. The one from before rests until the mode ends.
  virtual void enter_multi_model_mode(Evaluators evaluators) = 0;
  virtual void exit_multi_model_mode() = 0;
  virtual bool is_multi_model_mode() const = 0;

  virtual void set_model_evaluation_paused(bool paused) = 0;  // only logs that this can't be done
};

}  // namespace zell
