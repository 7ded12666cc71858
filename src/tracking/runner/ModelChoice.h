// Finds the model that suits a camera device best and can be run.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "cameras/capture/CaptureDevice.h"
#include "data/SelectionAttributes.h"
#include "data/TrackingMode.h"
#include "tracking/evaluator/IEvaluator.h"
#include "tracking/model/IModelManager.h"
#include "tracking/model/Model.h"

namespace zell {

// What is asked of the model, besides what the device needs.
struct ModelRequest {
  std::string archive_name;  // empty for any
  std::vector<std::string> hints;
  std::optional<std::string> model_id;  // comes before all hints
  std::optional<double> fps;            // the frame rate that somebody has set
};

struct ModelChoice {
  std::vector<std::string> hints;         // those that the model fulfils
  SelectionAttributes attributes;         // how the device must be set up for it
  std::unique_ptr<IEvaluator> evaluator;  // null when the running model is the best
};

// For the choice among a manager's models.
ModelRequirements GetModelRequirements(const CaptureDevice& device, std::optional<TrackingMode> mode);

// Takes models out of the candidates, best first, until one can be run. Nothing when there is none; the log says why.
// `running` is the model that need not be built again, if any.
std::optional<ModelChoice> ChooseModel(std::vector<Model>& candidates, CaptureDevice& device,
                                       const ModelRequest& request, const std::optional<Model>& running,
                                       const std::function<std::unique_ptr<IEvaluator>(const Model&)>& make_evaluator);

}  // namespace zell
