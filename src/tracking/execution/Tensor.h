// The tensors that cross from the evaluator to its engines. Engines never own them: all stages of a model share the
// buffers of one map, so that one stage's output is the next stage's input without a copy.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "tracking/execution/AlignedAllocator.h"

namespace zell {

enum class ElementType : uint32_t {
  None,
  UInt8,
  Int8,
  UInt16,
  Int16,
  Float16,
  UInt32,
  Int32,
  Float32,
  Float64,
  UInt64,
  Int64,
  Complex64
};

const char* to_string(ElementType type);   // "<unknown>" for a stray code
size_t element_size_of(ElementType type);  // bytes; 0 for None and stray codes

// The product of the dimensions: 1 without any, 0 when it is negative. Throws std::bad_alloc when it overflows.
size_t element_count_of(const std::vector<int32_t>& shape);

// A view of a tensor. A copy writes into the same buffer. The default value stands for a missing tensor.
struct Tensor {
  void* data = nullptr;
  std::vector<int32_t> shape;  // outermost first
  size_t element_count = 0;    // the product of the shape; 0 when that is negative
  ElementType element_type = ElementType::None;
  size_t element_size = 0;  // bytes

  size_t byte_size() const { return element_count * element_size; }
  bool is_found() const { return data != nullptr && element_type != ElementType::None; }
  bool holds_floats(size_t count) const {
    return data != nullptr && element_type == ElementType::Float32 && element_count >= count;
  }

  // Stores the value converted to the element type; false when the index or the type does not allow it.
  bool set_element(size_t index, int32_t value);
};

struct OwningTensor {
  std::vector<uint8_t, AlignedAllocator<uint8_t>> storage;
  Tensor tensor;  // its data is the first byte of storage; null when storage is empty
};

// A tensor with zeroed storage of its own. Throws std::bad_alloc above 1 GiB.
std::shared_ptr<OwningTensor> make_tensor(std::vector<int32_t> shape, ElementType type);

// Keyed by unique identifier: a tensor's class, "|" and its format.
using TensorMap = std::unordered_map<std::string, std::shared_ptr<OwningTensor>>;

std::string make_unique_identifier(std::string_view tensor_class, std::string_view format);

}  // namespace zell
