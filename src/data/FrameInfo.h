// What the server knows of a camera frame besides its pixels.
#pragma once

#include <cstdint>

namespace zell {

struct FrameInfo {
  int64_t frame_id = 0;
  int64_t timestamp = 0;  // microseconds since the epoch
  bool dark = false;      // taken without illumination
};

}  // namespace zell
