// A tensor of a model library and the buffer that it has in the evaluator's tensor map.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "tracking/execution/ITensorMetadata.h"
#include "tracking/execution/Tensor.h"
#include "tracking/execution/aot/AOTInterface.h"

namespace zell::aot {

class StageTensor {
 public:
  // Takes the buffer that an earlier tensor with the same key has in the map, or adds one. The new value of a state
  // shares the buffer of the old one. Throws std::runtime_error "Incorrect tensor size".
  StageTensor(const AOTTensorDescription& description, TensorDirection direction, TensorMap& tensors);

  uint64_t index() const { return index_; }
  const TensorDescription& description() const { return description_; }
  ElementType type() const { return type_; }
  void* data() const { return buffer_->tensor.data; }

  // Whether the library may use the buffer: they agree on the type, and it is one that the interface knows.
  bool is_usable() const { return type_ != ElementType::None && buffer_->tensor.element_type == type_; }

  enum class Buffer { Same, Replaced, Unfit };
  // Takes over the buffer that another stage may have put into the map since, unless that is of another size or type.
  Buffer follow(const TensorMap& tensors);

 private:
  uint64_t index_;
  TensorDescription description_;
  ElementType type_;
  std::string identifier_;
  std::shared_ptr<OwningTensor> buffer_;
};

// The N of an input class "input_image_N", which takes camera N's image. Throws for any other class.
int32_t camera_of(const std::string& tensor_class);

}  // namespace zell::aot
