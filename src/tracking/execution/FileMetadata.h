// Tensor metadata from a stage's metadata file, a JSON text in the model archive.
#pragma once

#include <cstdint>
#include <exception>
#include <string>
#include <utility>
#include <vector>

#include "foundation/json/JsonValue.h"
#include "tracking/execution/ITensorMetadata.h"

namespace zell {

// The file's object holds "inputs" and "outputs" (arrays of {"name", "class", "format"}), "arg_dict" (parameters),
// "manual_init" (an array of {"input"}) and "manual_update" (an array of {"input", "value"}). Text that is no JSON
// describes nothing. A malformed entry throws std::exception from the operation that asks for its list.
class FileMetadata : public ITensorMetadata {
 public:
  // With cut_names a tensor's name ends before its first ":", as in "image:0".
  FileMetadata(const std::vector<uint8_t>& file, bool cut_names);

  const std::vector<TensorDescription>& GetTensorDescriptions(TensorDirection direction) const override;
  // The filter parameters and default thresholds are fixed; every other name is looked up in "arg_dict".
  float GetParam(const std::string& name) const override;
  std::vector<std::string> GetInputList(const std::string& key) const override;
  std::map<std::string, std::string> GetInputValueMap(const std::string& key) const override;
  bool UsesModelDefault(const std::string&) const override { return false; }
  std::string GetUniqueIdentifier(const std::string& name) const override;

 private:
  // One of the two tensor lists, read once because the evaluator asks for it on every frame.
  struct TensorList {
    std::vector<TensorDescription> descriptions;
    std::exception_ptr malformed;  // thrown by every operation that needs the descriptions
    std::vector<std::pair<std::string, std::string>> identifiers;  // cut name, unique identifier
    bool is_array = true;
  };
  TensorList read_list(const char* key, TensorDirection direction, bool cut_names) const;

  JsonValue document_;
  TensorList inputs_, outputs_;
};

}  // namespace zell
