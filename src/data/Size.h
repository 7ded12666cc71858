#pragma once

#include <cstdint>

namespace zell {

// Width and height in pixels.
struct Size {
  int32_t width = 0;
  int32_t height = 0;

  friend bool operator==(const Size& a, const Size& b) { return a.width == b.width && a.height == b.height; }
  friend bool operator!=(const Size& a, const Size& b) { return !(a == b); }
};

}  // namespace zell
