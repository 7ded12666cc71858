// The bytes that go into and come out of a connection.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <utility>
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

// Bytes that several holders share and nobody changes any more.
struct SharedData {
  std::shared_ptr<const uint8_t> bytes;  // keeps alive whatever they belong to
  size_t size = 0;

  operator DataView() const { return {bytes.get(), size}; }
};

struct SharedFrame {
  uint16_t type = 0;
  SharedData payload;
};

// The bytes of `data`, which `owner` keeps alive.
template <class Owner>
SharedData share(std::shared_ptr<Owner> owner, const DataView& data) {
  return {{std::move(owner), data.data}, data.size};
}

}  // namespace vek::net
