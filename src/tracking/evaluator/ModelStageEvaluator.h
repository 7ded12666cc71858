// One stage of a model: its engine, and its tensors by class, name or key.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "tracking/evaluator/StageEngine.h"
#include "tracking/execution/Tensor.h"

namespace zell {

// The evaluator owns it and uses it on one thread. A missing tensor is a view that is_found denies.
class ModelStageEvaluator {
 public:
  // The map must outlive the stage. Throws std::runtime_error "failed to create interpreter".
  ModelStageEvaluator(const ModelStage& stage, TensorMap& tensors, const StageParameters& parameters,
                      std::optional<int32_t> thread_count);
  virtual ~ModelStageEvaluator() = default;

  bool invoke() { return engine_->invoke(); }
  void setInputImages(const std::vector<const uint8_t*>& images) { engine_->set_input_images(images); }
  uint8_t inputImageMode() const { return engine_->input_image_mode(); }
  const ITensorMetadata& metadata() const { return *metadata_; }

  // The inputs whose class begins with the text. Throws std::runtime_error "No inputs for this class".
  std::vector<TensorDescription> GetInputTensorInfo(const std::string& class_prefix) const;
  Tensor getInputTensorByClass(const std::string& tensor_class) const;
  Tensor getOutputTensorByClass(const std::string& tensor_class) const;
  Tensor getTensorByName(const std::string& name) const;
  // Throws std::runtime_error when the engine can't give the tensor that shape.
  void reshapeTensor(const std::string& identifier, const std::vector<int32_t>& shape);

  // Writes the first element of an input, found by class or else by name. False when there is none or the model keeps
  // a value of its own.
  bool SetInputTensorIfNoDefault(const std::string& name, float value);
  void setFilterTensors();
  float getKillThreshold() const;  // 0 when the stage has none

 protected:
  std::optional<float> threshold(const std::string& name) const;  // empty when the stage has none

 private:
  Tensor find(const std::string& identifier) const;
  Tensor first_of_class(const std::string& tensor_class, TensorDirection direction) const;

  TensorMap& tensors_;  // the evaluator's
  std::shared_ptr<ExecutionEngine> engine_;
  std::shared_ptr<ITensorMetadata> metadata_;
};

// The first stage, which takes the camera images and the settings.
class ModelInputEvaluator : public ModelStageEvaluator {
 public:
  ModelInputEvaluator(const ModelStage& stage, TensorMap& tensors, const StageParameters& parameters,
                      std::optional<int32_t> thread_count);

  bool is_aot() const { return is_aot_; }
  void setInitThreshold(float threshold) { init_threshold_ = threshold; }
  void setKillThreshold(float threshold) { kill_threshold_ = threshold; }
  float getInitThreshold() const;
  // Writes both thresholds into the model's inputs.
  void InitialiseInitKillThresholds();

 private:
  void write_threshold(const std::string& name, std::optional<float>& value);

  bool is_aot_;
  std::optional<float> init_threshold_, kill_threshold_;  // empty until known
};

}  // namespace zell
