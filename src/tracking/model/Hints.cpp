#include "tracking/model/Hints.h"

#include <algorithm>
#include <utility>

#include "foundation/log/Logger.h"

namespace zell {

namespace {

template <typename T>
bool offers(const SelectionAttribute<T>& attribute, const T& value) {
  return std::find(attribute.supported.begin(), attribute.supported.end(), value) != attribute.supported.end();
}

// The first hint that chooses a value decides; later ones must agree.
template <typename T>
bool choose(SelectionAttribute<T>& attribute, const T& value) {
  if (!offers(attribute, value)) return false;
  if (attribute.locked) return attribute.selected == value;
  attribute.selected = value;
  attribute.locked = true;
  return true;
}

HintSetter require(const char* tag) {
  return [tag](const std::string&, ModelFilter& filter) {
    filter.requireTag(tag);
    return true;
  };
}

bool choose_frame_rate(const std::string& hint, SelectionAttribute<double>& rate,
                       std::vector<double>::const_iterator wanted) {
  const bool chosen = wanted != rate.supported.end() && choose(rate, double{*wanted});
  if (!chosen) ZELL_LOG(console, debug, "Unable to set hint {}", hint);
  return chosen;
}

bool lowResourceUsage(const std::string& hint, ModelFilter& filter) {
  auto& rate = filter.attributes().frameRate;
  return choose_frame_rate(hint, rate, std::min_element(rate.supported.begin(), rate.supported.end()));
}

bool fastHandMotion(const std::string& hint, ModelFilter& filter) {
  auto& rate = filter.attributes().frameRate;
  return choose_frame_rate(hint, rate, std::max_element(rate.supported.begin(), rate.supported.end()));
}

HintSetter choose_flag(SelectionAttribute<bool> SelectionAttributes::*flag, bool value) {
  return [flag, value](const std::string& hint, ModelFilter& filter) {
    const bool chosen = choose(filter.attributes().*flag, value);
    if (!chosen) ZELL_LOG(console, debug, "Unable to set hint {}: value of {} is not valid", hint, value);
    return chosen;
  };
}

// Unlike the other settings, a chosen option satisfies every later hint.
bool straightIndexFingers(const std::string&, ModelFilter& filter) {
  const std::string name = "point_index_finger";
  auto& option = filter.attributes().option;
  return offers(option, name) && (option.locked || choose(option, name));
}

bool userInput(const std::string& hint, ModelFilter& filter) {
  filter.requireTag("ui_mode");
  if (!filter.getMatchingModels().empty()) return true;
  filter.rollback();
  return straightIndexFingers(hint, filter);
}

bool modelIdWildcard(const std::string& hint, ModelFilter& filter) {
  ZELL_LOG(console, debug, "Hint {} is model id", hint);
  filter.requireTag(hint);
  return true;
}

constexpr std::string_view model_id_prefix = "model_id:", model_tag_prefix = "model_tag:";

bool modelTagWildcard(const std::string& hint, ModelFilter& filter) {
  const std::string tag = hint.substr(model_tag_prefix.size());
  ZELL_LOG(console, debug, "Hint {} is model tag: {}", hint, tag);
  filter.requireTag(tag);
  return true;
}

}  // namespace

HintSetter find_hint_setter(const std::string& hint) {
  static const std::pair<const char*, HintSetter> setters[] = {
      {"hand_on_object", require("hand-on-object")},
      {"low_resource_usage", lowResourceUsage},
      {"fast_hand_motion", fastHandMotion},
      {"high_background_illumination", choose_flag(&SelectionAttributes::frameSubtraction, true)},
      {"straight_index_fingers", straightIndexFingers},
      {"app_immersive", choose_flag(&SelectionAttributes::immersive, true)},
      {"app_passthrough", choose_flag(&SelectionAttributes::immersive, false)},
      {"microgestures", require("microgestures")},
      {"user_input", userInput},
      {"high_hand_fidelity", require("ultra_performance_mode")},
      {"ultra_performance_mode", require("ultra_performance_mode")},
      {"ambient", require("ambient")}};
  if (hint.starts_with(model_id_prefix)) return modelIdWildcard;
  if (hint.starts_with(model_tag_prefix)) return modelTagWildcard;
  const auto* known = std::find_if(std::begin(setters), std::end(setters),
                                   [&hint](const auto& setter) { return setter.first == hint; });
  return known == std::end(setters) ? HintSetter() : known->second;
}

}  // namespace zell
