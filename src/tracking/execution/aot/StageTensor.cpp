#include "tracking/execution/aot/StageTensor.h"

#include <algorithm>
#include <limits>
#include <stdexcept>
#include <string_view>
#include <vector>

#include "foundation/log/Logger.h"

namespace zell::aot {

namespace {

ElementType element_type_of(int32_t kind) {
  if (kind == AOT_FLOAT32) return ElementType::Float32;
  return kind == AOT_UINT8 ? ElementType::UInt8 : ElementType::None;
}

// The library writes as much as it describes, so a shape that we can't count exactly is refused.
std::vector<int32_t> shape_of(const AOTTensorDescription& description) {
  std::vector<int32_t> shape;
  int32_t count = 1;
  for (uint64_t i = 0; i < description.dimension_count; ++i) {
    const int64_t dimension = description.dimensions[i];
    if (dimension < 0 || dimension > std::numeric_limits<int32_t>::max() ||
        __builtin_mul_overflow(count, dimension, &count))
      throw std::runtime_error("Incorrect tensor size");
    shape.push_back(static_cast<int32_t>(dimension));
  }
  return shape;
}

}  // namespace

StageTensor::StageTensor(const AOTTensorDescription& description, TensorDirection direction, TensorMap& tensors)
    : index_(description.index),
      description_{(direction == TensorDirection::Input ? "input_" : "output_") + std::to_string(index_),
                   description.tensor_class, description.format, direction},
      type_(element_type_of(description.kind)) {
  const auto& [name, tensor_class, format, _] = description_;
  identifier_ = make_unique_identifier(tensor_class, format == "state_variable_update" ? "state_variable" : format);
  const std::vector<int32_t> shape = shape_of(description);
  const bool is_input = direction == TensorDirection::Input;

  const auto existing = tensors.find(identifier_);
  if (existing == tensors.end()) {
    ZELL_LOG(user, debug, "[aot] Allocating {} tensor {} for class: {}, format: {}", is_input ? "input" : "output",
             identifier_, tensor_class, format);
    buffer_ = make_tensor(type_ == ElementType::None ? std::vector<int32_t>() : shape, type_);
    tensors.emplace(identifier_, buffer_);
    return;
  }
  ZELL_LOG(user, debug, "[aot] {} tensor already {} allocated for class: {}, format: {}", is_input ? "Input" : "Output",
           identifier_, tensor_class, format);
  buffer_ = existing->second;
  const size_t described = element_count_of(shape) * std::max<size_t>(element_size_of(type_), 1);
  if (buffer_->tensor.byte_size() != described) {
    ZELL_LOG(user, error, "[aot] Previously allocated {} tensor {} is the incorrect size for this stage {} != {}",
             is_input ? "input" : "output", identifier_, buffer_->tensor.byte_size(), described);
    throw std::runtime_error("Incorrect tensor size");
  }
}

StageTensor::Buffer StageTensor::follow(const TensorMap& tensors) {
  const auto current = tensors.find(identifier_);
  if (current == tensors.end() || current->second == buffer_) return Buffer::Same;
  const Tensor &old = buffer_->tensor, &replacement = current->second->tensor;
  if (replacement.byte_size() != old.byte_size() || replacement.element_type != old.element_type) return Buffer::Unfit;
  buffer_ = current->second;
  return Buffer::Replaced;
}

int32_t camera_of(const std::string& tensor_class) {
  constexpr std::string_view prefix = "input_image_";
  const auto number = tensor_class.begin() + std::min(prefix.size(), tensor_class.size());
  if (!tensor_class.starts_with(prefix) || number == tensor_class.end() ||
      !std::all_of(number, tensor_class.end(), [](char c) { return c >= '0' && c <= '9'; }))
    throw std::runtime_error("Malformed input tensor class name: " + tensor_class);
  return std::stoi(std::string(number, tensor_class.end()));
}

}  // namespace zell::aot
