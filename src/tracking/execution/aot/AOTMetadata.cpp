#include "tracking/execution/aot/AOTMetadata.h"

#include <algorithm>
#include <stdexcept>

#include "foundation/log/Logger.h"
#include "tracking/execution/Tensor.h"

namespace zell::aot {

std::vector<TensorDescription> AOTMetadata::GetTensorDescriptions(TensorDirection direction) const {
  return select_tensors(descriptions_, [&](const auto& tensor) { return tensor.direction == direction; });
}

std::vector<TensorDescription> AOTMetadata::GetTensorsByClassPrefix(const std::string& prefix,
                                                                    TensorDirection direction) const {
  return select_tensors(descriptions_, [&](const auto& tensor) {
    return tensor.direction == direction && tensor.tensor_class.starts_with(prefix);
  });
}

std::vector<TensorDescription> AOTMetadata::GetTensors(const std::string& tensor_class,
                                                       TensorDirection direction) const {
  ZELL_LOG(console, trace, "GetTensors {} {}", tensor_class, static_cast<int32_t>(direction));
  std::vector<TensorDescription> matches;
  for (const TensorDescription& tensor : descriptions_) {
    ZELL_LOG(console, trace, "Candidate: {} {}", tensor.tensor_class, static_cast<int32_t>(tensor.direction));
    if (tensor.direction != direction || tensor.tensor_class != tensor_class) continue;
    ZELL_LOG(console, trace, "Found match");
    matches.push_back(tensor);
  }
  return matches;
}

std::vector<TensorDescription> AOTMetadata::GetTensorsByFormat(const std::string& format,
                                                               TensorDirection direction) const {
  return select_tensors(descriptions_,
                        [&](const auto& tensor) { return tensor.direction == direction && tensor.format == format; });
}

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
  const auto found = std::find_if(descriptions_.begin(), descriptions_.end(),
                                  [&](const TensorDescription& tensor) { return tensor.name == name; });
  return found == descriptions_.end() ? name : make_unique_identifier(*found);
}

}  // namespace zell::aot
