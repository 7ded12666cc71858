// The eight bytes before every payload on a connection.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace vek::net {

// On the wire, little-endian and without gaps: version (1 byte), type (2), id (1), length of the payload (4).
struct FrameHeader {
  static constexpr size_t kSize = 8;
  static constexpr uint8_t kVersion = 1;
  static constexpr uint16_t kReplyType = 0xFFFF;
  static constexpr uint8_t kReplyBit = 0x80;
  // No more is sent, and a peer that announces more is cut off before anything is allocated.
  static constexpr size_t kMaximumPayload = 64 << 20;

  uint8_t version = kVersion;
  uint16_t type = 0;
  uint8_t id = 0;  // 0: plain message, 1 to 127: request, with kReplyBit: reply to that request
  uint32_t length = 0;

  bool isReply() const { return id & kReplyBit; }
  bool isRequest() const { return id != 0 && !isReply(); }

  std::array<uint8_t, kSize> encode() const;
  static FrameHeader decode(const uint8_t* bytes);  // reads kSize bytes
};

}  // namespace vek::net
