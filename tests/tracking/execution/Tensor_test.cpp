#include "tracking/execution/Tensor.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace zell {
namespace {

TEST(Tensor, HasAlignedZeroedStorageForItsShape) {
  const auto owner = make_tensor({1, 3, 5}, ElementType::Float32);
  EXPECT_EQ(owner->tensor.element_count, 15u);
  EXPECT_EQ(owner->tensor.byte_size(), 60u);
  EXPECT_EQ(owner->tensor.data, owner->storage.data());
  EXPECT_EQ(reinterpret_cast<uintptr_t>(owner->tensor.data) % 64, 0u);
  EXPECT_EQ(owner->storage, decltype(owner->storage)(60, 0));
}

TEST(Tensor, CountsElementsOfUnusualShapes) {
  EXPECT_EQ(element_count_of({}), 1u);
  EXPECT_EQ(element_count_of({-1, 4}), 0u);
  EXPECT_EQ(element_count_of({1 << 30, 1 << 30, 1 << 30, 0}), 0u);
  EXPECT_THROW(element_count_of({1 << 30, 1 << 30, 1 << 30}), std::bad_alloc);
  EXPECT_THROW(make_tensor({1 << 30, 1 << 30, 4}, ElementType::Int64), std::bad_alloc);
  EXPECT_FALSE(make_tensor({}, ElementType::None)->tensor.is_found());
}

TEST(Tensor, StoresAnElementInItsOwnType) {
  struct Case {
    ElementType type;
    int32_t value;
    std::vector<uint8_t> bytes;  // of element 1, little endian; empty when the type can't take it
  };
  const Case cases[] = {
      {ElementType::UInt8, 300, {44}},
      {ElementType::Int8, -1, {0xff}},
      {ElementType::Int16, -2, {0xfe, 0xff}},
      {ElementType::UInt32, 0x01020304, {4, 3, 2, 1}},
      {ElementType::Float32, 2, {0, 0, 0, 0x40}},
      {ElementType::UInt64, -1, {255, 255, 255, 255, 255, 255, 255, 255}},
      {ElementType::Float16, 1, {}},
      {ElementType::Float64, 1, {}},
      {ElementType::Complex64, 1, {}},
  };
  for (const Case& test : cases) {
    SCOPED_TRACE(to_string(test.type));
    const auto owner = make_tensor({2}, test.type);
    Tensor view = owner->tensor;
    EXPECT_EQ(view.set_element(1, test.value), !test.bytes.empty());
    EXPECT_FALSE(view.set_element(2, test.value));
    const auto* element = owner->storage.data() + view.element_size;
    EXPECT_TRUE(std::equal(test.bytes.begin(), test.bytes.end(), element));
  }
}

}  // namespace
}  // namespace zell
