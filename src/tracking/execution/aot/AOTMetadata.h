// Tensor metadata as a model library tells it; such a stage has no metadata file.
#pragma once

#include <map>
#include <string>
#include <unordered_map>
#include <vector>

#include "tracking/execution/ITensorMetadata.h"

namespace zell::aot {

// The engine fills it before anybody else sees it.
class AOTMetadata : public ITensorMetadata {
 public:
  void AddTensor(const TensorDescription& tensor) { list(tensor.direction).push_back(tensor); }
  // The first value of a name stays.
  void AddParam(const std::string& name, float value) { params_.emplace(name, value); }

  const std::vector<TensorDescription>& GetTensorDescriptions(TensorDirection direction) const override {
    return direction == TensorDirection::Input ? inputs_ : outputs_;
  }
  float GetParam(const std::string& name) const override;  // 0 without such a parameter
  std::vector<std::string> GetInputList(const std::string&) const override { return {}; }
  std::map<std::string, std::string> GetInputValueMap(const std::string&) const override { return {}; }
  // True without a parameter of that name. Throws std::runtime_error when no input is of the class.
  bool UsesModelDefault(const std::string& tensor_class) const override;
  std::string GetUniqueIdentifier(const std::string& name) const override;

 private:
  std::vector<TensorDescription>& list(TensorDirection direction) {
    return direction == TensorDirection::Input ? inputs_ : outputs_;
  }

  std::vector<TensorDescription> inputs_, outputs_;
  std::unordered_map<std::string, float> params_;
};

}  // namespace zell::aot
