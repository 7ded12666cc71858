#include "tracking/execution/ITensorMetadata.h"

#include <algorithm>
#include <iterator>

namespace zell {

namespace {

template <typename Predicate>
std::vector<TensorDescription> select(const std::vector<TensorDescription>& from, Predicate accepts) {
  std::vector<TensorDescription> selected;
  std::copy_if(from.begin(), from.end(), std::back_inserter(selected), accepts);
  return selected;
}

}  // namespace

std::vector<TensorDescription> ITensorMetadata::GetTensorsByClassPrefix(const std::string& prefix,
                                                                        TensorDirection direction) const {
  return select(GetTensorDescriptions(direction),
                [&](const TensorDescription& tensor) { return tensor.tensor_class.starts_with(prefix); });
}

std::vector<TensorDescription> ITensorMetadata::GetTensors(const std::string& tensor_class,
                                                           TensorDirection direction) const {
  return select(GetTensorDescriptions(direction),
                [&](const TensorDescription& tensor) { return tensor.tensor_class == tensor_class; });
}

std::vector<TensorDescription> ITensorMetadata::GetTensorsByFormat(const std::string& format,
                                                                   TensorDirection direction) const {
  return select(GetTensorDescriptions(direction),
                [&](const TensorDescription& tensor) { return tensor.format == format; });
}

}  // namespace zell
