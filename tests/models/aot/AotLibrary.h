// The model libraries of the tests, built beside them: increment.c and the hand models.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tests/models/aot/TestModel.h"

namespace test_models {

TestTensor aot_tensor(const std::string& tensor_class, const std::string& format, int32_t kind,
                      const std::vector<int64_t>& dimensions);
TestModel aot_model(const std::vector<TestTensor>& inputs, const std::vector<TestTensor>& outputs);

// The file of a library that speaks interface generation 1 or 2, with the record in it.
std::vector<uint8_t> aot_library(const std::string& name, int generation, TestModel model = {});

}  // namespace test_models
