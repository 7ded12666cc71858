// The candidates among which hints choose, and what the hints ask of them.
#pragma once

#include <string>
#include <unordered_set>
#include <vector>

#include "data/SelectionAttributes.h"
#include "tracking/model/ModelInfo.h"

namespace zell {

// Lives as long as one choice. Hints change the working criteria, which then become the committed ones or are undone.
class ModelFilter {
 public:
  struct Criteria {
    SelectionAttributes attributes;
    std::unordered_set<std::string> requiredTags, excludedTags;
  };

  ModelFilter(SelectionAttributes attributes, std::vector<ModelInfo> candidates);

  void commit() { committed_ = working_; }
  void rollback() { working_ = committed_; }
  void requireTag(std::string tag) { working_.requiredTags.insert(std::move(tag)); }
  void excludeTag(std::string tag) { working_.excludedTags.insert(std::move(tag)); }

  SelectionAttributes& attributes() { return working_.attributes; }
  const Criteria& committed() const { return committed_; }

  // The candidates that meet the working criteria, in their order. A selected resolution or camera count and selected
  // frame subtraction are required like tags. Features count as tags.
  std::vector<ModelInfo> getMatchingModels() const;

 private:
  std::vector<ModelInfo> candidates_;
  Criteria committed_, working_;
};

}  // namespace zell
