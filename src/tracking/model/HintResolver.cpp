#include "tracking/model/HintResolver.h"

#include <algorithm>
#include <iterator>
#include <numeric>
#include <string_view>
#include <tuple>

#include "foundation/log/Logger.h"
#include "tracking/model/Hints.h"
#include "tracking/model/ModelFilter.h"

namespace zell::HintResolver {

namespace {

std::vector<std::string> accept_hints(const std::vector<std::string>& hints, ModelFilter& filter) {
  std::vector<std::string> accepted;
  for (const std::string& hint : hints) {
    const HintSetter setter = find_hint_setter(hint);
    if (!setter) {
      ZELL_LOG(console, info, "Hint {} is unknown hint string, ignoring", std::string_view(hint).substr(0, 100));
    } else if (setter(hint, filter) && !filter.getMatchingModels().empty()) {
      filter.commit();
      accepted.push_back(hint);
    } else {
      filter.rollback();
    }
  }
  return accepted;
}

// Without frame subtraction, models that need it come last.
void apply_frame_subtraction(ModelFilter& filter) {
  if (filter.attributes().frameSubtraction.selected.value_or(false)) return;
  filter.excludeTag("framesub");
  if (filter.getMatchingModels().empty())
    filter.rollback();
  else
    filter.commit();
}

bool names_a_model(const std::string& hint) {
  return hint.starts_with("model_id:") || hint.starts_with("model_tag:");
}

// Models for ambient mode run in that mode only, unless a hint asks for one.
void apply_ambient(ModelFilter& filter, std::vector<std::string>& accepted) {
  if (filter.attributes().ambient.selected.value_or(false)) {
    filter.requireTag("ambient");
    accepted.emplace_back("ambient");
    return;
  }
  if (filter.committed().requiredTags.contains("ambient")) return;
  filter.excludeTag("ambient");
  if (filter.getMatchingModels().empty() && std::any_of(accepted.begin(), accepted.end(), names_a_model))
    filter.rollback();
}

// The weights are single bits, so that a cost ranks by the heaviest tag first.
uint64_t compute_cost(const ModelInfo& model) {
  static constexpr std::string_view weighted[] = {"dsp",     "featured", "hand-on-object", "microgestures",
                                                  "ui_mode", "cpu",      "unknown-feature"};
  const auto weight = [](const std::string& tag) -> uint64_t {
    const auto* found = std::find(std::begin(weighted), std::end(weighted), tag);
    return found == std::end(weighted) ? 0 : uint64_t{1} << (found - std::begin(weighted));
  };
  constexpr uint64_t unknown_feature = uint64_t{1} << (std::size(weighted) - 1);
  uint64_t cost = 0;
  for (const std::string& tag : model.tags) cost |= weight(tag);
  for (const std::string& feature : model.features) {
    const uint64_t known = weight(feature);
    cost |= known ? known : unknown_feature;
  }
  return cost;
}

}  // namespace

std::optional<ModelInfo> resolveHints(const std::vector<ModelInfo>& candidates, std::vector<std::string>& hints,
                                      SelectionAttributes& attributes) {
  ModelFilter filter(attributes, candidates);
  if (const auto& size = attributes.resolution.selected)
    ZELL_LOG(console, info, "Camera resolution: {}x{}", size->first, size->second);

  hints = accept_hints(hints, filter);
  apply_frame_subtraction(filter);
  apply_ambient(filter, hints);

  if (hints.empty()) {
    ZELL_LOG(console, info, "HintResolver did not accept any hints");
  } else {
    const auto append = [](std::string text, const std::string& hint) { return std::move(text) + hint + " "; };
    ZELL_LOG(console, info, "HintResolver accepted hints: {}",
             std::accumulate(hints.begin(), hints.end(), std::string(), append));
  }
  attributes = filter.committed().attributes;
  return tiebreakModelSelection(filter.getMatchingModels());
}

std::optional<ModelInfo> tiebreakModelSelection(const std::vector<ModelInfo>& models) {
  if (models.empty()) return std::nullopt;
  const auto rank = [](const ModelInfo& model) {
    return std::tuple(compute_cost(model), model.features.size(), -model.model_id);
  };
  const auto best = std::min_element(models.begin(), models.end(),
                                     [&rank](const ModelInfo& a, const ModelInfo& b) { return rank(a) < rank(b); });
  ZELL_LOG(console, info, "Tiebreak selected model {} with cost {}", best->archive_name, compute_cost(*best));
  return *best;
}

}  // namespace zell::HintResolver
