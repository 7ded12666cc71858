#pragma once

#include "data/Matrix4f.h"
#include "foundation/json/JsonValue.h"

namespace zell {

// A custom transform from 16 numbers, column by column. It must turn and move, and scale from millimetres to metres,
// nothing else; std::runtime_error says what is wrong with any other.
Matrix4f ParseDeviceTransform(const JsonValue::Array& values);

}  // namespace zell
