// Integers as bytes, most significant first, at any address.
#pragma once

#include <concepts>
#include <cstddef>
#include <cstdint>

namespace zell {

template <std::unsigned_integral T>
T load_big_endian(const uint8_t* bytes) {
  T value = 0;
  for (size_t i = 0; i < sizeof(T); ++i) value = static_cast<T>(value << 8 | bytes[i]);
  return value;
}

// Ciphers and digests read these all the time. Written out, it compiles to a single instruction.
template <>
inline uint32_t load_big_endian(const uint8_t* bytes) {
  return uint32_t{bytes[0]} << 24 | uint32_t{bytes[1]} << 16 | uint32_t{bytes[2]} << 8 | bytes[3];
}

template <std::unsigned_integral T>
void store_big_endian(uint8_t* bytes, T value) {
  for (size_t i = 0; i < sizeof(T); ++i) bytes[i] = static_cast<uint8_t>(value >> (8 * (sizeof(T) - 1 - i)));
}

// To a vector of bytes or a string.
template <std::unsigned_integral T, typename Bytes>
void append_big_endian(Bytes& bytes, T value) {
  for (size_t i = sizeof(T); i-- > 0;) bytes.push_back(static_cast<typename Bytes::value_type>(value >> (8 * i)));
}

}  // namespace zell
