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
  void AddTensor(const TensorDescription& description) { descriptions_.push_back(description); }
  // The first value of a name stays.
  void AddParam(const std::string& name, float value) { params_.emplace(name, value); }

  std::vector<TensorDescription> GetTensorDescriptions(TensorDirection direction) const override;
  std::vector<TensorDescription> GetTensorsByClassPrefix(const std::string& prefix,
                                                         TensorDirection direction) const override;
  std::vector<TensorDescription> GetTensors(const std::string& tensor_class, TensorDirection direction) const override;
  std::vector<TensorDescription> GetTensorsByFormat(const std::string& format,
                                                    TensorDirection direction) const override;
  float GetParam(const std::string& name) const override;  // 0 without such a parameter
  std::vector<std::string> GetInputList(const std::string&) const override { return {}; }
  std::map<std::string, std::string> GetInputValueMap(const std::string&) const override { return {}; }
  // True without a parameter of that name. Throws std::runtime_error when no input is of the class.
  bool UsesModelDefault(const std::string& tensor_class) const override;
  std::string GetUniqueIdentifier(const std::string& name) const override;

 private:
  std::vector<TensorDescription> descriptions_;
  std::unordered_map<std::string, float> params_;
};

}  // namespace zell::aot
