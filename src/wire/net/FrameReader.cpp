#include "wire/net/FrameReader.h"

#include <cstring>
#include <stdexcept>

namespace vek::net {

namespace {
constexpr size_t kLargestKeptBuffer = 16384;
constexpr size_t kReadAhead = 1 << 17;  // behind a large frame mostly comes another: the parts of an image
}  // namespace

size_t FrameReader::frame_size() const {
  if (pending() < FrameHeader::kSize) return FrameHeader::kSize;
  const size_t length = FrameHeader::decode(buffer_.data() + taken_).length;
  if (length > FrameHeader::kMaximumPayload) throw std::length_error("announced frame is too long");
  return FrameHeader::kSize + length;
}

std::optional<DataView> FrameReader::next() {
  const size_t size = frame_size();
  if (pending() < size) return std::nullopt;
  const DataView frame(buffer_.data() + taken_, size);
  taken_ += size;
  return frame;
}

std::span<uint8_t> FrameReader::space() {
  const size_t needed = frame_size();
  if (pending() > 0 && taken_ > 0) std::memmove(buffer_.data(), buffer_.data() + taken_, pending());
  buffer_.size = pending();
  taken_ = 0;
  // A buffer made for one large frame is not kept for an idle connection.
  if (buffer_.size == 0 && buffer_.capacity() > kLargestKeptBuffer) buffer_ = PooledBuffer();
  if (buffer_.capacity() < needed) {
    pools_->growBuffer(buffer_, needed > kLargestKeptBuffer ? needed + kReadAhead : needed);
  }
  return {buffer_.data() + buffer_.size, buffer_.capacity() - buffer_.size};
}

}  // namespace vek::net
