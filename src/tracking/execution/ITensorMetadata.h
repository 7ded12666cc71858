// What a model stage says about its tensors: what each is for, under which key its buffer lives, and named parameters.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "tracking/execution/Tensor.h"

namespace zell {

enum class TensorDirection : int32_t { Input = 0, Output = 1 };

struct TensorDescription {
  std::string name;          // in the model
  std::string tensor_class;  // what it is for, like "input_image"
  std::string format;        // how it is laid out or used, like "stereo_nhwc_var"
  TensorDirection direction = TensorDirection::Input;
};

inline std::string make_unique_identifier(const TensorDescription& description) {
  return make_unique_identifier(description.tensor_class, description.format);
}

// Each stage has one, shared by its engine and its evaluator. It never changes once they have it, so any thread may
// read it. Lists keep the order of the model.
class ITensorMetadata {
 public:
  virtual ~ITensorMetadata() = default;

  virtual const std::vector<TensorDescription>& GetTensorDescriptions(TensorDirection direction) const = 0;
  std::vector<TensorDescription> GetTensorsByClassPrefix(const std::string& prefix, TensorDirection direction) const;
  std::vector<TensorDescription> GetTensors(const std::string& tensor_class, TensorDirection direction) const;
  std::vector<TensorDescription> GetTensorsByFormat(const std::string& format, TensorDirection direction) const;

  virtual float GetParam(const std::string& name) const = 0;
  // The tensor names, or pairs of them, that the model lists under a key such as "manual_update".
  virtual std::vector<std::string> GetInputList(const std::string& key) const = 0;
  virtual std::map<std::string, std::string> GetInputValueMap(const std::string& key) const = 0;
  // True when the model brings its own value for inputs of this class, which nobody may then overwrite.
  virtual bool UsesModelDefault(const std::string& tensor_class) const = 0;
  // The key of a tensor's buffer in the tensor map; the name itself when the model doesn't describe it.
  virtual std::string GetUniqueIdentifier(const std::string& name) const = 0;
};

}  // namespace zell
