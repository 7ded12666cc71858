// An image mask in requests and replies.
#pragma once

#include "data/MaskConfig.h"
#include "foundation/json/JsonValue.h"

namespace zell {

constexpr int32_t no_device = -1;  // stands for a missing "device_id"

inline JsonValue MaskToJson(const MaskConfig& mask, JsonValue device_id) {
  return JsonValue::Hash{{"lower", double{mask.lower}},   {"upper", double{mask.upper}},
                         {"left", double{mask.left}},     {"right", double{mask.right}},
                         {"grey_level", mask.grey_level}, {"device_id", std::move(device_id)}};
}

inline MaskConfig MaskFromJson(const JsonValue& mask) {
  return {.lower = mask.Get("lower", 0.0f),
          .upper = mask.Get("upper", 0.0f),
          .left = mask.Get("left", 0.0f),
          .right = mask.Get("right", 0.0f),
          .grey_level = mask.Get("grey_level", 0)};
}

}  // namespace zell
