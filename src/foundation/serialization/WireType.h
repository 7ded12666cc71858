// What the key of an identified field says about the bytes that follow. Shared by the reader and the writer.
#pragma once

#include <cstdint>

#include "foundation/serialization/SerialAtom.h"

namespace zell {

enum class WireType : uint32_t {
  varint = 0,
  eight_bytes = 1,
  counted = 2,  // a varint byte length comes first
  four_bytes = 5,
};

inline WireType wire_type_of(SerialAtom atom) {
  switch (atom) {
    case SerialAtom::boolean:
    case SerialAtom::i8:
    case SerialAtom::i16:
    case SerialAtom::i32:
    case SerialAtom::i64:
      return WireType::varint;
    case SerialAtom::f32:
      return WireType::four_bytes;
    case SerialAtom::f64:
      return WireType::eight_bytes;
    default:
      return WireType::counted;
  }
}

inline WireType wire_type_of(uint64_t key) {
  return static_cast<WireType>(key & 7);
}

inline bool is_wire_type(WireType type) {
  return type <= WireType::counted || type == WireType::four_bytes;
}

inline uint64_t make_key(uint32_t identifier, WireType type) {
  return static_cast<uint32_t>(identifier << 3 | static_cast<uint32_t>(type));
}

// Bit 31 of a sequence's count says that every element comes with its length.
constexpr uint32_t elements_have_lengths = 0x80000000;

}  // namespace zell
