// The bytes that go into and come out of a connection.
#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

namespace vek::net {

// Bytes of its own: the result of a request, or the reply that an observer fills in.
using DataBuffer = std::vector<uint8_t>;

// Somebody else's bytes, valid only during the call that receives the view.
struct DataView {
  const uint8_t* data = nullptr;
  size_t size = 0;

  DataView() = default;
  DataView(const void* bytes, size_t count) : data(static_cast<const uint8_t*>(bytes)), size(count) {}
  DataView(const DataBuffer& buffer) : DataView(buffer.data(), buffer.size()) {}
};

}  // namespace vek::net
