#include "tracking/evaluator/ModelStageEvaluator.h"

#include <fmt/ranges.h>

#include <cstring>
#include <stdexcept>

#include "foundation/json/SaturatingCast.h"
#include "foundation/log/Logger.h"
#include "tracking/evaluator/PipelineFailure.h"

namespace zell {

namespace {

std::optional<float> float_at(const Tensor& tensor, size_t index) {
  if (!tensor.holds_floats(index + 1)) return std::nullopt;
  return static_cast<const float*>(tensor.data)[index];
}

// Small integers take the low bits of the whole number, and unsigned ones know nothing below 0.
bool store_first_element(const Tensor& tensor, float value) {
  if (!tensor.is_found() || tensor.element_count == 0) return false;
  const auto store = [&](auto converted) {
    std::memcpy(tensor.data, &converted, sizeof converted);
    return true;
  };
  switch (tensor.element_type) {
    case ElementType::UInt8:
      return store(static_cast<uint8_t>(SaturatingCast<uint32_t>(value)));
    case ElementType::Int8:
      return store(static_cast<int8_t>(SaturatingCast<int32_t>(value)));
    case ElementType::UInt16:
      return store(static_cast<uint16_t>(SaturatingCast<uint32_t>(value)));
    case ElementType::Int16:
      return store(static_cast<int16_t>(SaturatingCast<int32_t>(value)));
    case ElementType::UInt32:
      return store(SaturatingCast<uint32_t>(value));
    case ElementType::Int32:
      return store(SaturatingCast<int32_t>(value));
    case ElementType::Float32:
      return store(value);
    case ElementType::UInt64:
      return store(SaturatingCast<uint64_t>(value));
    case ElementType::Int64:
      return store(SaturatingCast<int64_t>(value));
    default:
      return false;
  }
}

std::optional<float> parameter(const StageParameters& parameters, const std::string& name) {
  const auto found = parameters.find(name);
  return found == parameters.end() ? std::nullopt : std::optional<float>(found->second);
}

}  // namespace

ModelStageEvaluator::ModelStageEvaluator(const ModelStage& stage, TensorMap& tensors, const StageParameters& parameters,
                                         std::optional<int32_t> thread_count)
    : tensors_(tensors) {
  ZELL_LOG(console, debug, "Creating interpreter");
  StageEngine made = make_stage_engine(stage, tensors, parameters, thread_count);
  if (!made.engine || !made.metadata) throw std::runtime_error("failed to create interpreter");
  engine_ = std::move(made.engine);
  metadata_ = std::move(made.metadata);
}

std::vector<TensorDescription> ModelStageEvaluator::GetInputTensorInfo(const std::string& class_prefix) const {
  auto list = metadata_->GetTensorsByClassPrefix(class_prefix, TensorDirection::Input);
  if (list.empty()) {
    ZELL_LOG(console, error, "No inputs for class: {}", class_prefix);
    throw std::runtime_error("No inputs for this class");
  }
  return list;
}

Tensor ModelStageEvaluator::find(const std::string& identifier) const {
  const auto found = tensors_.find(identifier);
  return found == tensors_.end() || !found->second ? Tensor() : found->second->tensor;
}

Tensor ModelStageEvaluator::first_of_class(const std::string& tensor_class, TensorDirection direction) const {
  const auto list = metadata_->GetTensors(tensor_class, direction);
  if (list.empty()) return {};
  if (list.size() > 1)
    ZELL_LOG(console, warning, "Multiple {} tensors matching class {}!",
             direction == TensorDirection::Input ? "input" : "output", tensor_class);
  return find(make_unique_identifier(list[0]));
}

Tensor ModelStageEvaluator::getInputTensorByClass(const std::string& tensor_class) const {
  return first_of_class(tensor_class, TensorDirection::Input);
}

Tensor ModelStageEvaluator::getOutputTensorByClass(const std::string& tensor_class) const {
  return first_of_class(tensor_class, TensorDirection::Output);
}

Tensor ModelStageEvaluator::getTensorByName(const std::string& name) const {
  return find(metadata_->GetUniqueIdentifier(name));
}

void ModelStageEvaluator::reshapeTensor(const std::string& identifier, const std::vector<int32_t>& shape) {
  const std::vector<int32_t> old_shape = find(identifier).shape;
  if (engine_->reshape_tensor(identifier, shape, tensors_)) return;
  ZELL_LOG(console, error, "Reshaping tensor {} failed. Tried to reshape from {{{}}} to {{{}}}", identifier,
           fmt::join(old_shape, ", "), fmt::join(shape, ", "));
  throw std::runtime_error("Could not reshape tensor " + identifier);
}

bool ModelStageEvaluator::SetInputTensorIfNoDefault(const std::string& name, float value) {
  Tensor tensor = getInputTensorByClass(name);
  if (!tensor.is_found()) {
    tensor = getTensorByName(name);
    if (!tensor.is_found()) return false;
    ZELL_LOG(console, warning, "Got input tensor {} by name rather than class, this is an out-of-date model", name);
  }
  if (metadata_->UsesModelDefault(name)) {
    ZELL_LOG(console, trace, "Using model defined default value for input tensor {}", name);
    return false;
  }
  if (!store_first_element(tensor, value)) throw std::runtime_error("Could not set input tensor: " + name);
  ZELL_LOG(console, trace, "Set input tensor {} to {}", name, value);
  return true;
}

void ModelStageEvaluator::setFilterTensors() {
  for (const char* name :
       {"filter_finger_base", "filter_finger_half", "filter_finger_vel", "filter_palm_base", "filter_palm_half",
        "filter_palm_vel", "filter_arm_base", "filter_arm_vel", "filter_arm_half"})
    SetInputTensorIfNoDefault(name, metadata_->GetParam(name));
}

// A native library names its tensors as it likes and tells what they are by their class.
std::optional<float> ModelStageEvaluator::threshold(const std::string& name) const {
  if (const auto value = float_at(getTensorByName(name), 0)) return value;
  const Tensor of_class = getInputTensorByClass(name);
  const bool is_known = of_class.is_found() && !metadata_->UsesModelDefault(name);
  return is_known ? float_at(of_class, 0) : std::nullopt;
}

float ModelStageEvaluator::getKillThreshold() const {
  if (const auto value = threshold("kill_threshold")) return *value;
  return float_at(getOutputTensorByClass("classifier"), 2).value_or(0);
}

ModelInputEvaluator::ModelInputEvaluator(const ModelStage& stage, TensorMap& tensors, const StageParameters& parameters,
                                         std::optional<int32_t> thread_count)
    : ModelStageEvaluator(stage, tensors, parameters, thread_count),
      is_aot_(stage.GetEngineName() == "aot"),
      init_threshold_(parameter(parameters, "init_threshold")),
      kill_threshold_(parameter(parameters, "kill_threshold")) {}

float ModelInputEvaluator::getInitThreshold() const {
  return threshold("init_threshold").value_or(0);
}

void ModelInputEvaluator::InitialiseInitKillThresholds() {
  ZELL_LOG(console, trace, "Setting init/kill thresholds");
  write_threshold("init_threshold", init_threshold_);
  write_threshold("kill_threshold", kill_threshold_);
}

void ModelInputEvaluator::write_threshold(const std::string& name, std::optional<float>& value) {
  const std::string format = GetInputTensorInfo(name).front().format;
  const bool keeps_own = metadata().UsesModelDefault(name);
  if (!keeps_own && !value) value = metadata().GetParam(name);
  if (value) {
    SetInputTensorIfNoDefault(name, *value);
  } else if (!format.starts_with("classifier_threshold") && !format.starts_with("variance_threshold")) {
    ZELL_LOG(console, error, "{} tensor has unsupported format: {}", name, format);
    fail_for_developers();
  }
}

}  // namespace zell
