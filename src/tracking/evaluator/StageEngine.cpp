#include "tracking/evaluator/StageEngine.h"

#include "tracking/execution/aot/AOTExecutionEngine.h"
#include "tracking/execution/tflite/TFLiteExecutionEngine.h"

namespace zell {

StageEngine make_stage_engine(const ModelStage& stage, TensorMap& tensors, const StageParameters& parameters,
                              std::optional<int32_t> thread_count) {
  if (stage.GetEngineName() == "aot") {
    const auto engine = aot::create_execution_engine(stage.GetModelBytes(), tensors, parameters, thread_count);
    return {engine, aot::get_metadata(engine)};
  }
  if (stage.GetEngineName() != "tflite") return {};
  const auto metadata = tflite::create_metadata(stage.GetMetadata());
  return {tflite::TFLiteExecutionEngine::create(stage.GetModelBytes(), metadata, tensors), metadata};
}

std::shared_ptr<ITensorMetadata> read_stage_metadata(const ModelStage& stage) {
  if (!stage.HasMetadata() || stage.GetEngineName() != "tflite") return nullptr;
  return tflite::create_metadata(stage.GetMetadata());
}

}  // namespace zell
