/*
 * Builds the concrete hand tracker, evaluators and model managers behind the interfaces that the
 * runner uses, so that their implementation headers stay out of the runner's own source. Each
 * method only passes its arguments on and keeps nothing, which leaves ownership with the caller.
 */
#include "tracking/runner/ResourceCreator.h"

#include "foundation/config/ResourceManager.h"
#include "tracking/evaluator/Evaluator.h"
#include "tracking/hand_tracker/HandTrackerImpl.h"
#include "tracking/model/ModelManager.h"
#include "tracking/model/SpecificModelManager.h"

namespace zell {

std::shared_ptr<HandTracker> TrackingRunner::ResourceCreator::createHandTracker(
    std::shared_ptr<CaptureDevice> device, const std::function<void(float)>& adjust_exposure, TrackingMode mode,
    Config& config) {
  return std::make_shared<HandTrackerImpl>(device, mode, adjust_exposure, config);
}

// An absent bone_length_correction is passed on as absent. The runner does so for a model it
// chooses itself; multi-model entries bring their own value.
std::unique_ptr<IEvaluator> TrackingRunner::ResourceCreator::createEvaluator(
    const std::shared_ptr<const Calibration>& calibration, const Model& model, const StageParameters& thresholds,
    std::optional<bool> bone_length_correction) {
  return Evaluator::create(calibration, model, thresholds, bone_length_correction);
}

std::unique_ptr<IModelManager> TrackingRunner::ResourceCreator::createModelManager() {
  return std::make_unique<ModelManager>(*GetResourceManager());
}

std::unique_ptr<IModelManager> TrackingRunner::ResourceCreator::createSpecificModelManager(
    const std::string& archive_name) {
  return std::make_unique<SpecificModelManager>(archive_name, *GetResourceManager());
}

}  // namespace zell
