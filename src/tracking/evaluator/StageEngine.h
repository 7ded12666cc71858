// Chooses and makes the engine of a model stage. A new kind of engine is added here and nowhere else.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>

#include "tracking/execution/ExecutionEngine.h"
#include "tracking/execution/ITensorMetadata.h"
#include "tracking/model/Model.h"

namespace zell {

// Parameters of a model by name, like "init_threshold".
using StageParameters = std::unordered_map<std::string, float>;

struct StageEngine {
  std::shared_ptr<ExecutionEngine> engine;
  std::shared_ptr<ITensorMetadata> metadata;
};

// The engine adds its tensors to the map, which must outlive it. Both pointers are empty when no engine runs such a
// stage; a broken stage may also throw.
StageEngine make_stage_engine(const ModelStage& stage, TensorMap& tensors, const StageParameters& parameters,
                              std::optional<int32_t> thread_count);

// What the stage's metadata file says, known before any engine exists; empty without a file that we can read.
std::shared_ptr<ITensorMetadata> read_stage_metadata(const ModelStage& stage);

}  // namespace zell
