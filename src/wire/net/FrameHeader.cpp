/*
 * Converts the header to and from its eight wire bytes with shifts, so the byte order of the
 * machine does not matter.
 */
#include "wire/net/FrameHeader.h"

namespace vek::net {

std::array<uint8_t, FrameHeader::kSize> FrameHeader::encode() const {
  return {version,
          static_cast<uint8_t>(type),
          static_cast<uint8_t>(type >> 8),
          id,
          static_cast<uint8_t>(length),
          static_cast<uint8_t>(length >> 8),
          static_cast<uint8_t>(length >> 16),
          static_cast<uint8_t>(length >> 24)};
}

FrameHeader FrameHeader::decode(const uint8_t* bytes) {
  FrameHeader header;
  header.version = bytes[0];
  header.type = static_cast<uint16_t>(bytes[1] | bytes[2] << 8);
  header.id = bytes[3];
  // Without the cast a top byte of 0x80 or more would shift into the sign of an int.
  header.length = bytes[4] | bytes[5] << 8 | bytes[6] << 16 | static_cast<uint32_t>(bytes[7]) << 24;
  return header;
}

}  // namespace vek::net
