#include "tracking/execution/aot/AOTMetadata.h"

#include <stdexcept>

#include "foundation/log/Logger.h"
#include "tracking/execution/Tensor.h"

namespace zell::aot {

float AOTMetadata::GetParam(const std::string& name) const {
  ZELL_LOG(console, debug, "Looking up parameter: {}", name);
  const auto found = params_.find(name);
  if (found == params_.end()) {
    ZELL_LOG(console, debug, "Not found");
    return 0;
  }
  ZELL_LOG(console, debug, "Found value: {}", found->second);
  return found->second;
}

bool AOTMetadata::UsesModelDefault(const std::string& tensor_class) const {
  if (GetTensors(tensor_class, TensorDirection::Input).empty())
    throw std::runtime_error("No such input tensor: " + tensor_class);
  return !params_.contains(tensor_class);
}

std::string AOTMetadata::GetUniqueIdentifier(const std::string& name) const {
  for (const auto* tensors : {&inputs_, &outputs_})
    for (const TensorDescription& tensor : *tensors)
      if (tensor.name == name) return make_unique_identifier(tensor);
  return name;
}

}  // namespace zell::aot
