// The parts of the image message that is being received.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <vector>

namespace zell {

// One part, in memory that the application's allocator may have given. Valid until the poll after the image's event.
struct ImagePart {
  uint8_t* data() const { return static_cast<uint8_t*>(buffer) + offset; }

  void* buffer = nullptr;
  uint32_t offset = 0;
  uint32_t size = 0;
  std::function<void()> release;  // empty when another part releases the buffer
};

// Without the last part, which describes the others. 0 is the part table.
using ImageParts = std::vector<ImagePart>;

}  // namespace zell
