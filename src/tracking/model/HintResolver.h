// Turns the hints of applications into one model and the capture settings that go with it.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "data/SelectionAttributes.h"
#include "tracking/model/ModelInfo.h"

namespace zell::HintResolver {

// Each hint is tried on top of those accepted before it, and dropped when no candidate is left with it. Afterwards
// `hints` holds the accepted ones and `attributes` the settings that they chose. Nothing when no candidate fits.
std::optional<ModelInfo> resolveHints(const std::vector<ModelInfo>& candidates, std::vector<std::string>& hints,
                                      SelectionAttributes& attributes);

// The cheapest model, then the one with fewest features, then the one with the highest id, then the first.
std::optional<ModelInfo> tiebreakModelSelection(const std::vector<ModelInfo>& models);

}  // namespace zell::HintResolver
