#include "tracking/evaluator/ModelValidation.h"

#include <algorithm>
#include <set>
#include <string>

#include "foundation/log/Logger.h"
#include "tracking/evaluator/StageEngine.h"

namespace zell {

namespace {

bool takes_images(const ITensorMetadata& first_stage) {
  const auto images = first_stage.GetTensorsByClassPrefix("input_image", TensorDirection::Input);
  const auto all_are = [&](const char* format) {
    return std::all_of(images.begin(), images.end(), [&](const auto& image) { return image.format == format; });
  };
  return !images.empty() && (all_are("stereo_nhwc_var") || all_are("stereo_nchw_var"));
}

bool makes_hands(const ITensorMetadata& last_stage) {
  const auto hands = last_stage.GetTensors("hand_data", TensorDirection::Output);
  return std::any_of(hands.begin(), hands.end(), [](const auto& output) { return output.format == "hands184"; });
}

// Each stage after the first may only take what an earlier one makes.
bool are_connected(const std::vector<ModelStage>& stages) {
  std::set<std::string> made;
  for (const ModelStage& stage : stages) {
    const auto metadata = read_stage_metadata(stage);
    if (!metadata) return false;
    if (&stage != &stages.front())
      for (const auto& input : metadata->GetTensorDescriptions(TensorDirection::Input))
        if (!made.count(input.tensor_class)) return false;
    for (const auto& output : metadata->GetTensorDescriptions(TensorDirection::Output))
      made.insert(output.tensor_class);
  }
  return true;
}

}  // namespace

bool ValidStages(const Model& model) {
  const auto& stages = model.GetStages();
  if (stages.front().GetEngineName() == "aot") return true;
  const auto first = read_stage_metadata(stages.front());
  if (!first) {
    ZELL_LOG(console, debug, "Failed to create first stage metadata from file");
    return false;
  }
  if (!takes_images(*first)) {
    ZELL_LOG(console, debug, "Image Class for model {} in {} is not supported", model.GetName(),
             model.GetArchiveName());
    return false;
  }
  const auto last = read_stage_metadata(stages.back());
  if (last && !makes_hands(*last)) {
    ZELL_LOG(console, debug, "Output Class for model {} in {} is not supported", model.GetName(),
             model.GetArchiveName());
    return false;
  }
  if (!are_connected(stages)) {
    ZELL_LOG(console, debug, "Model {} in {} does not have connected stages", model.GetName(), model.GetArchiveName());
    return false;
  }
  return true;
}

}  // namespace zell
