// Makes what a tracking runner works with.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "foundation/config/Config.h"
#include "tracking/evaluator/Evaluator.h"
#include "tracking/model/IModelManager.h"
#include "tracking/runner/TrackingRunner.h"

namespace zell {

class HandTracker;

// The base makes the real things; tests put others in their place. Called on the runner's threads and by whoever makes
// the runner or switches its multi-model mode on. Exceptions of the things it makes pass through.
class TrackingRunner::ResourceCreator {
 public:
  virtual ~ResourceCreator() = default;

  // The callback takes relative steps of the exposure.
  virtual std::shared_ptr<HandTracker> createHandTracker(std::shared_ptr<CaptureDevice> device,
                                                         const std::function<void(float)>& adjust_exposure,
                                                         TrackingMode mode, Config& config);
  // Null when the model can't be run here.
  virtual std::unique_ptr<IEvaluator> createEvaluator(const std::shared_ptr<const Calibration>& calibration,
                                                      const Model& model, const StageParameters& thresholds,
                                                      std::optional<bool> bone_length_correction);
  // Knows all model archives.
  virtual std::unique_ptr<IModelManager> createModelManager();
  // Knows one archive; throws when there is none of that name.
  virtual std::unique_ptr<IModelManager> createSpecificModelManager(const std::string& archive_name);
};

}  // namespace zell
