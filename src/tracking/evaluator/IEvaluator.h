// Runs one tracking model on the frames of one device.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "calibration/Calibration.h"
#include "data/ImageFrame.h"
#include "tracking/evaluator/PoseData.h"
#include "tracking/execution/Tensor.h"
#include "tracking/model/Model.h"

namespace zell {

struct EvaluatorOutput {
  std::unique_ptr<PoseData> pose;  // never null
  // Float images around the hands that are present, the left one first. They are views of the evaluator's memory and
  // hold until its next run.
  std::vector<Tensor> patches;
  std::optional<std::pair<uint32_t, uint32_t>> gestures;  // left and right
};

// The hand tracker owns its evaluators and runs each on one thread at a time. The three setters may be called from any
// thread while a frame runs.
class IEvaluator {
 public:
  virtual ~IEvaluator() = default;

  // A model with frame subtraction needs three frames: dark, lit, dark. The calibration only brings this frame's camera
  // poses and may be empty. Throws when the frames don't fit the model.
  virtual EvaluatorOutput getOutput(const std::vector<std::shared_ptr<const ImageFrame>>& frames,
                                    const std::shared_ptr<const Calibration>& calibration) = 0;
  // Holds from the next frame on. One that doesn't fit the model is logged and ignored.
  virtual void setCameraCalibration(const std::shared_ptr<const Calibration>& calibration) = 0;
  // Override the model's thresholds for finding and losing a hand, from the next frame but one. They throw when the
  // model insists on its own.
  virtual void setInitThreshold(float threshold) = 0;
  virtual void setKillThreshold(float threshold) = 0;
  virtual float getInitThreshold() const = 0;
  virtual float getKillThreshold() const = 0;
  virtual Model getModel() const = 0;
  virtual bool usesFrameSubtraction() const = 0;
};

}  // namespace zell
