// The parts of the image message that is being received.
#pragma once

#include <cstdint>
#include <vector>

#include "client/images/ApplicationAllocator.h"

namespace zell {

// One part, valid until the poll after the image's event.
struct ImagePart {
  uint8_t* data() const { return static_cast<uint8_t*>(buffer) + offset; }

  void* buffer = nullptr;
  uint32_t offset = 0;
  uint32_t size = 0;
  ApplicationMemory owned;  // the buffer, unless an earlier part holds it
};

// Without the last part, which describes the others. 0 is the part table.
using ImageParts = std::vector<ImagePart>;

}  // namespace zell
