#include "tracking/evaluator/StageEngine.h"

#include "tracking/execution/tflite/TFLiteExecutionEngine.h"

namespace zell {

StageEngine make_stage_engine(const ModelStage& stage, TensorMap& tensors, const StageParameters&,
                              std::optional<int32_t>) {
  if (stage.GetEngineName() != "tflite") return {};
  const auto metadata = tflite::create_metadata(stage.GetMetadata());
  return {tflite::TFLiteExecutionEngine::create(stage.GetModelBytes(), metadata, tensors), metadata};
}

std::shared_ptr<ITensorMetadata> read_stage_metadata(const ModelStage& stage) {
  if (!stage.HasMetadata() || stage.GetEngineName() != "tflite") return nullptr;
  return tflite::create_metadata(stage.GetMetadata());
}

}  // namespace zell
