#include "tests/models/aot/AotLibrary.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace test_models {

std::vector<uint8_t> aot_library(const std::string& name, int generation) {
  std::ifstream file(AOT_LIBRARIES "/" + name + std::to_string(generation) + ".so", std::ios::binary);
  if (!file) throw std::runtime_error("No model library " + name);
  return {std::istreambuf_iterator<char>(file), {}};
}

std::vector<uint8_t> aot_library(const std::string& name, int generation, TestModel model) {
  std::strcpy(model.mark, TEST_MODEL_MARK);
  std::vector<uint8_t> bytes = aot_library(name, generation);
  const auto record = std::search(bytes.begin(), bytes.end(), std::begin(model.mark), std::end(model.mark));
  if (bytes.end() - record < static_cast<ptrdiff_t>(sizeof model)) throw std::logic_error("No record in " + name);
  std::memcpy(&*record, &model, sizeof model);
  return bytes;
}

}  // namespace test_models
