#pragma once

#include <vector>

#include "foundation/json/JsonValue.h"
#include "tracking/model/Model.h"

namespace zell {

// Models as control clients see them: an array with one object for each.
JsonValue DescribeModels(const std::vector<Model>& models);

}  // namespace zell
