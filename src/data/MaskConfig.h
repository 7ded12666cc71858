// Which edges of a camera's images are covered before tracking.
#pragma once

#include <cstdint>

namespace zell {

struct MaskConfig {
  float lower = 0, upper = 0, left = 0, right = 0;  // parts of the image's height or width, 0 to 1
  int32_t grey_level = 0;                           // of the covered pixels

  bool operator==(const MaskConfig&) const = default;
};

}  // namespace zell
