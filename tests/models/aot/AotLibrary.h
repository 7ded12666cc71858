// The model libraries of the tests, built beside them: increment.c and the hand models.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "tests/models/aot/TestModel.h"

namespace test_models {

// The file of a library that speaks interface generation 1 or 2.
std::vector<uint8_t> aot_library(const std::string& name, int generation);

// The same with another record in it.
std::vector<uint8_t> aot_library(const std::string& name, int generation, TestModel model);

}  // namespace test_models
