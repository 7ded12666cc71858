// Runs the stages of a model that are libraries compiled ahead of time.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "tracking/execution/ExecutionEngine.h"
#include "tracking/execution/aot/AOTFunctions.h"
#include "tracking/execution/aot/AOTLoader.h"
#include "tracking/execution/aot/AOTMetadata.h"
#include "tracking/execution/aot/StageTensor.h"

namespace zell::aot {

using Parameters = std::unordered_map<std::string, float>;

// The library reads its inputs from the evaluator's buffers, or from the camera images themselves, and copies its
// outputs into the buffers. `Functions` speaks to one generation of libraries.
template <typename Functions>
class AOTExecutionEngine : public ExecutionEngine {
 public:
  // The map must outlive the engine.
  explicit AOTExecutionEngine(TensorMap& tensors) : tensors_(tensors) {}
  ~AOTExecutionEngine() override;

  // Once, before anything else. False when the library can't be used; throws when its tensors don't fit each other or
  // those of earlier stages.
  bool initialise(AOTLibrary&& library, const Parameters& parameters, std::optional<int32_t> thread_count);
  const std::shared_ptr<AOTMetadata>& metadata() const { return metadata_; }

  // The shapes are compiled in: true when the tensor has this one already.
  bool reshape_tensor(const std::string& identifier, const std::vector<int32_t>& shape, TensorMap& tensors) override;
  bool is_ready() const override { return state_ != nullptr; }
  bool invoke() override;
  // Camera N's image goes to the input "input_image_N". The images must live until the next run has ended.
  void set_input_images(const std::vector<const uint8_t*>& images) override;
  uint8_t input_image_mode() const override { return static_cast<uint8_t>(image_inputs_.size()); }

 private:
  void register_tensors(const AOTDescriptionList& descriptions, TensorDirection direction,
                        std::vector<StageTensor>& registered);
  bool bind_inputs();
  void index_image_input(size_t input);
  bool keeps_own_value(const StageTensor& input) const;
  void bind(const StageTensor& input) const;
  bool follow_replaced_buffers();

  AOTLibrary library_;  // closes last
  Functions functions_;
  void* state_ = nullptr;  // the library's; null unless the engine is ready
  TensorMap& tensors_;
  std::shared_ptr<AOTMetadata> metadata_;
  std::vector<StageTensor> inputs_, outputs_;
  std::map<int32_t, size_t> image_inputs_;  // camera to position in inputs_; the cameras are 0 to n - 1
};

extern template class AOTExecutionEngine<AOTv1Functions>;
extern template class AOTExecutionEngine<AOTv2Functions>;
using AOTv1ExecutionEngine = AOTExecutionEngine<AOTv1Functions>;
using AOTv2ExecutionEngine = AOTExecutionEngine<AOTv2Functions>;

// The engine for a library of either generation, from the bytes of its file. The library is native code and runs in
// this process. Never null: a library that can't be used throws std::exception.
std::shared_ptr<ExecutionEngine> create_execution_engine(const std::vector<uint8_t>& library, TensorMap& tensors,
                                                         const Parameters& parameters,
                                                         std::optional<int32_t> thread_count);

// What the library says about its tensors; null for other kinds of engines.
std::shared_ptr<ITensorMetadata> get_metadata(const std::shared_ptr<ExecutionEngine>& engine);

}  // namespace zell::aot
