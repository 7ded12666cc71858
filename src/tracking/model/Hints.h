// What each hint asks for.
#pragma once

#include <functional>
#include <string>

#include "tracking/model/ModelFilter.h"

namespace zell {

// Changes the filter's working criteria. False when the device can't do what the hint asks for.
using HintSetter = std::function<bool(const std::string& hint, ModelFilter& filter)>;

// Empty for an unknown hint.
HintSetter find_hint_setter(const std::string& hint);

}  // namespace zell
