// Big-endian integers, as both recording formats store them.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <vector>

namespace kr {

// Appends the most significant byte first: a uint16_t of 0x1234 is shifted by 8, then by 0, and
// adds 0x12 and 0x34.
template <std::unsigned_integral T>
void append_big_endian(std::vector<uint8_t>& bytes, T value) {
  for (size_t i = sizeof(T); i-- > 0;) bytes.push_back(static_cast<uint8_t>(value >> (8 * i)));
}

// The caller must provide sizeof(T) readable bytes.
template <std::unsigned_integral T>
T read_big_endian(const uint8_t* bytes) {
  T value = 0;
  for (size_t i = 0; i < sizeof(T); ++i) value = static_cast<T>(value << 8 | bytes[i]);
  return value;
}

}  // namespace kr
