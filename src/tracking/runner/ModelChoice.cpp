/*
 * Ranks the candidate models by the requested hints and goes down the ranking until one gives an
 * evaluator or turns out to be running already. Each round takes one model out of the caller's
 * vector, so the search ends, and a caller that can't use the result may call again with the same
 * vector to get the next best.
 */
#include "tracking/runner/ModelChoice.h"

#include <fmt/format.h>

#include <algorithm>
#include <iterator>
#include <utility>

#include "foundation/log/Logger.h"
#include "tracking/model/HintResolver.h"
#include "tracking/model/ModelInfo.h"

namespace zell {
namespace {

// Removes the model that fits the choice's hints best and leaves the accepted hints and attributes in the choice.
std::optional<Model> take_best(std::vector<Model>& candidates, ModelChoice& choice) {
  std::vector<ModelInfo> infos;
  std::transform(candidates.begin(), candidates.end(), std::back_inserter(infos), GetModelInfo);
  // Works on the choice's own hints and attributes, which is why ChooseModel fills them in before
  // each call.
  const auto best = HintResolver::resolveHints(infos, choice.hints, choice.attributes);
  if (!best) {
    ZELL_LOG(console, error, "No compatible models");
    return std::nullopt;
  }
  // The resolver answers with a description, so the model itself is looked up again by archive and
  // model name.
  const auto found = std::find_if(candidates.begin(), candidates.end(), [&](const Model& model) {
    return model.Matches({best->archive_name, best->model_name});
  });
  if (found == candidates.end()) {
    ZELL_LOG(console, error, "Unable to find ModelInfo");
    return std::nullopt;
  }
  Model model = std::move(*found);
  candidates.erase(found);
  return model;
}

// Both names must agree, because models in different archives may share one.
bool is_running(const Model& model, const std::optional<Model>& running) {
  if (!running) return false;
  ZELL_LOG(console, debug, "new model id {} archive name: {}", model.GetName(), model.GetArchiveName());
  ZELL_LOG(console, debug, "previous model id {} archive name: {}", running->GetName(), running->GetArchiveName());
  if (!model.Matches({running->GetArchiveName(), running->GetName()})) return false;
  ZELL_LOG(console, info, "Skipping model switch - the model we need is already running");
  return true;
}

// A rate that somebody has set holds unless a hint has chosen another.
void keep_fps(SelectionAttribute<double>& rate, std::optional<double> fps) {
  // The rates are compared exactly. With 90 and 120 supported and nothing selected, a request for
  // 90 is selected, while one for 100 leaves the selection empty.
  if (!rate.selected && fps && std::find(rate.supported.begin(), rate.supported.end(), *fps) != rate.supported.end())
    rate.selected = fps;
}

}  // namespace

ModelRequirements GetModelRequirements(const CaptureDevice& device, std::optional<TrackingMode> mode) {
  return {.device_name = device.get_device_type(),
          .tracking_mode = mode,
          .calibration_format = device.get_calibration_type(),
          .camera_count = device.get_camera_count(),
          .match_device = device.requires_device_models()};
}

std::optional<ModelChoice> ChooseModel(std::vector<Model>& candidates, CaptureDevice& device,
                                       const ModelRequest& request, const std::optional<Model>& running,
                                       const std::function<std::unique_ptr<IEvaluator>(const Model&)>& make_evaluator) {
  while (!candidates.empty()) {
    // Starts from the full request each round, since the round before cut the hints down to those
    // that its rejected model accepted.
    ModelChoice choice{.hints = request.hints, .attributes = device.getSelectionAttributes(), .evaluator = nullptr};
    // Put first so that it outranks the other hints.
    if (request.model_id) choice.hints.insert(choice.hints.begin(), fmt::format("model_id:{}", *request.model_id));
    const auto model = take_best(candidates, choice);
    if (!model) return std::nullopt;
    if (!is_running(*model, running)) {
      // Skipped for the running model, whose null evaluator tells the caller to keep the present
      // one.
      choice.evaluator = make_evaluator(*model);
      // The rejected model has left the candidates already, so the next round ranks the rest.
      if (!choice.evaluator) continue;
    }
    keep_fps(choice.attributes.frameRate, request.fps);
    return choice;
  }
  ZELL_LOG(console, error, "Failed to create evaluator: could not load any models");
  return std::nullopt;
}

}  // namespace zell
