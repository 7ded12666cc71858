/*
 * Makes a test model library by patching a prebuilt one. aot_tensor and aot_model fill a record of
 * fixed layout; aot_library reads the compiled .so into memory, finds the record there by its mark
 * and overwrites it. The result is the patched bytes, and nothing is written to disk.
 */
#include "tests/models/aot/AotLibrary.h"

#include <algorithm>
#include <cstring>
#include <fstream>
#include <iterator>
#include <stdexcept>

namespace test_models {

TestTensor aot_tensor(const std::string& tensor_class, const std::string& format, int32_t kind,
                      const std::vector<int64_t>& dimensions) {
  TestTensor tensor{};
  // copy adds no terminator. The tensor starts zeroed and the last byte is left out, so a
  // 40-character name is cut to 31 and still ends in zero.
  tensor_class.copy(tensor.tensor_class, sizeof tensor.tensor_class - 1);
  format.copy(tensor.format, sizeof tensor.format - 1);
  tensor.kind = kind;
  tensor.dimension_count = dimensions.size();
  std::copy_n(dimensions.begin(), std::min<size_t>(dimensions.size(), TEST_DIMENSIONS), tensor.dimensions);
  return tensor;
}

TestModel aot_model(const std::vector<TestTensor>& inputs, const std::vector<TestTensor>& outputs) {
  TestModel model{};
  std::copy_n(inputs.begin(), std::min<size_t>(inputs.size(), TEST_TENSORS), model.inputs);
  std::copy_n(outputs.begin(), std::min<size_t>(outputs.size(), TEST_TENSORS), model.outputs);
  return model;
}

std::vector<uint8_t> aot_library(const std::string& name, int generation, TestModel model) {
  std::ifstream file(AOT_LIBRARIES "/" + name + std::to_string(generation) + ".so", std::ios::binary);
  std::vector<uint8_t> bytes(std::istreambuf_iterator<char>(file), {});
  std::strcpy(model.mark, TEST_MODEL_MARK);
  // The 16 bytes sought include the mark's closing zero. The mark comes first in the record, so
  // the match is also where the record starts.
  const auto record = std::search(bytes.begin(), bytes.end(), std::begin(model.mark), std::end(model.mark));
  // A file that didn't open gives no bytes, so this also catches a wrong name or generation.
  if (bytes.end() - record < static_cast<ptrdiff_t>(sizeof model)) throw std::runtime_error("No model library " + name);
  std::memcpy(&*record, &model, sizeof model);
  return bytes;
}

}  // namespace test_models
