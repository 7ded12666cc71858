// Cuts the bytes of a stream into frames.
#pragma once

#include <memory>
#include <optional>
#include <span>

#include "wire/net/BufferPools.h"

namespace vek::net {

// Use: read into space(), report the bytes with received(), take frames with next() until there is none, start again.
class FrameReader {
 public:
  explicit FrameReader(std::shared_ptr<BufferPools> pools) : pools_(std::move(pools)) {}

  // Room for the next bytes, never empty; for a frame under way, room for all the rest of it.
  std::span<uint8_t> space();
  void received(size_t bytes) { buffer_.size += bytes; }
  // The next whole frame with its header; the view holds until space() is called. Throws std::length_error for a frame
  // that announces more than the maximum: the stream is of no use from there on.
  std::optional<DataView> next();

 private:
  size_t pending() const { return buffer_.size - taken_; }
  size_t frame_size() const;  // of the frame under way; the header alone while that is incomplete

  std::shared_ptr<BufferPools> pools_;
  PooledBuffer buffer_;
  size_t taken_ = 0;  // bytes at the front of buffer_ whose frames were handed out
};

}  // namespace vek::net
