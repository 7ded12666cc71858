// The first part of an image message: how the receiver may lay the parts after it side by side.
#pragma once

#include <cstdint>
#include <optional>
#include <vector>

#include "wire/net/DataView.h"

namespace zell {

// The parts after the table go into the sections in order; what follows them, or doesn't fit, stands on its own.
struct PartTable {
  struct Buffer {
    uint32_t type = 1;
    uint32_t size = 0;
  };
  struct Section {
    uint32_t buffer = 0;  // index of its buffer
    uint32_t offset = 0;
    uint32_t size = 0;
  };
  static constexpr size_t kMaximumBuffers = 12;
  static constexpr size_t kMaximumSections = 19;

  std::vector<Buffer> buffers;
  std::vector<Section> sections;

  vek::net::DataBuffer encode() const;
  // Empty unless the part is such a table, within the maxima, and every section lies in its buffer.
  static std::optional<PartTable> decode(const vek::net::DataView& part);
};

}  // namespace zell
