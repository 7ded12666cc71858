#include "tracking/execution/Tensor.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>
#include <new>
#include <utility>

namespace zell {

namespace {

// Far more than any model needs. A damaged one may ask for all memory there is.
constexpr size_t max_tensor_bytes = size_t{1} << 30;

struct ElementTypeInfo {
  const char* name;
  size_t size;
};

// By code.
constexpr ElementTypeInfo element_types[] = {
    {"None", 0},  {"UInt8", 1},   {"Int8", 1},    {"UInt16", 2}, {"Int16", 2}, {"Float16", 2},  {"UInt32", 4},
    {"Int32", 4}, {"Float32", 4}, {"Float64", 8}, {"UInt64", 8}, {"Int64", 8}, {"Complex64", 8}};

const ElementTypeInfo* info_of(ElementType type) {
  const auto code = static_cast<size_t>(type);
  return code < std::size(element_types) ? &element_types[code] : nullptr;
}

}  // namespace

const char* to_string(ElementType type) {
  const ElementTypeInfo* info = info_of(type);
  return info ? info->name : "<unknown>";
}

size_t element_size_of(ElementType type) {
  const ElementTypeInfo* info = info_of(type);
  return info ? info->size : 0;
}

size_t element_count_of(const std::vector<int32_t>& shape) {
  if (std::find(shape.begin(), shape.end(), 0) != shape.end()) return 0;
  bool negative = false;
  size_t count = 1;
  for (const int32_t dimension : shape) {
    negative ^= dimension < 0;
    const auto magnitude = static_cast<size_t>(std::abs(static_cast<int64_t>(dimension)));
    if (__builtin_mul_overflow(count, magnitude, &count)) throw std::bad_alloc();
  }
  return negative ? 0 : count;
}

std::shared_ptr<OwningTensor> make_tensor(std::vector<int32_t> shape, ElementType type) {
  auto made = std::make_shared<OwningTensor>();
  Tensor& tensor = made->tensor;
  tensor.element_count = element_count_of(shape);
  tensor.shape = std::move(shape);
  tensor.element_type = type;
  tensor.element_size = element_size_of(type);
  size_t bytes = 0;
  if (__builtin_mul_overflow(tensor.element_count, tensor.element_size, &bytes) || bytes > max_tensor_bytes)
    throw std::bad_alloc();
  made->storage.resize(bytes);
  tensor.data = bytes == 0 ? nullptr : made->storage.data();
  return made;
}

bool Tensor::set_element(size_t index, int32_t value) {
  if (index >= element_count || data == nullptr) return false;
  auto* target = static_cast<uint8_t*>(data) + index * element_size;
  const auto store = [target](auto converted) {
    std::memcpy(target, &converted, sizeof converted);
    return true;
  };
  switch (element_type) {
    case ElementType::UInt8:
    case ElementType::Int8:
      return store(static_cast<uint8_t>(value));
    case ElementType::UInt16:
    case ElementType::Int16:
      return store(static_cast<uint16_t>(value));
    case ElementType::UInt32:
    case ElementType::Int32:
      return store(value);
    case ElementType::UInt64:
    case ElementType::Int64:
      return store(static_cast<int64_t>(value));
    case ElementType::Float32:
      return store(static_cast<float>(value));
    default:
      return false;
  }
}

std::string make_unique_identifier(std::string_view tensor_class, std::string_view format) {
  std::string identifier;
  identifier.reserve(tensor_class.size() + 1 + format.size());
  return identifier.append(tensor_class).append("|").append(format);
}

}  // namespace zell
