#include "tracking/evaluator/PoseData.h"

#include <stdexcept>
#include <utility>

namespace zell {

GenericPoseData::GenericPoseData(std::vector<float> values) : values_(std::move(values)) {
  if (values_.size() < value_count) throw std::invalid_argument("A hand record needs 184 values");
}

std::vector<float> GenericPoseData::range(size_t first, size_t count) const {
  const auto start = values_.begin() + static_cast<std::ptrdiff_t>(first);
  return {start, start + static_cast<std::ptrdiff_t>(count)};
}

std::vector<PoseData::Box> GenericPoseData::box(size_t first) const {
  return {{values_[first], values_[first + 1], values_[first + 2], values_[first + 3]}};
}

}  // namespace zell
