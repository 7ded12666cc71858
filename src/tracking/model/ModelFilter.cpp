#include "tracking/model/ModelFilter.h"

#include <fmt/format.h>

#include <algorithm>
#include <utility>

#include "foundation/log/Logger.h"

namespace zell {

namespace {

std::unordered_set<std::string> required_tags(const ModelFilter::Criteria& criteria) {
  auto tags = criteria.requiredTags;
  const SelectionAttributes& attributes = criteria.attributes;
  if (const auto& size = attributes.resolution.selected) tags.insert(fmt::format("{}x{}", size->first, size->second));
  if (const auto& count = attributes.cameraCount.selected) tags.insert(fmt::format("camera_count:{}", *count));
  if (attributes.frameSubtraction.selected.value_or(false)) tags.insert("framesub");
  return tags;
}

bool has(const std::vector<std::string>& list, const std::string& tag) {
  return std::find(list.begin(), list.end(), tag) != list.end();
}

bool matches(const ModelInfo& model, const std::unordered_set<std::string>& required,
             const std::unordered_set<std::string>& excluded) {
  ZELL_LOG(console, debug, "Checking Model Matched: {} {} {}", model.model_id, model.archive_name, model.model_name);
  const auto is_tagged = [&model](const std::string& tag) { return has(model.tags, tag) || has(model.features, tag); };
  const auto missing = std::find_if_not(required.begin(), required.end(), is_tagged);
  if (missing != required.end()) {
    ZELL_LOG(console, debug, "Failed to match required tag: {}", *missing);
    ZELL_LOG(console, debug, "Model tags:");
    for (const std::string& tag : model.tags) ZELL_LOG(console, debug, "- {}", tag);
    return false;
  }
  if (std::any_of(excluded.begin(), excluded.end(), is_tagged)) return false;
  ZELL_LOG(console, debug, "Model Matched: {} {}", model.model_id, model.archive_name);
  return true;
}

}  // namespace

ModelFilter::ModelFilter(SelectionAttributes attributes, std::vector<ModelInfo> candidates)
    : candidates_(std::move(candidates)), committed_{std::move(attributes), {}, {}}, working_(committed_) {}

std::vector<ModelInfo> ModelFilter::getMatchingModels() const {
  const auto required = required_tags(working_);
  std::vector<ModelInfo> matching;
  for (const ModelInfo& model : candidates_)
    if (matches(model, required, working_.excludedTags)) matching.push_back(model);
  return matching;
}

}  // namespace zell
