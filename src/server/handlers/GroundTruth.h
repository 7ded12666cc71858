#pragma once

#include "foundation/json/JsonValue.h"

namespace zell {

// Throws a Refusal unless the payload describes a whole hand: its chirality and the x, y and z of 24 joints. A text is
// read as JSON. Nothing is kept of it.
void CheckGroundTruth(const JsonValue& payload);

}  // namespace zell
