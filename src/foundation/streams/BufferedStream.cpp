/*
 * Reads and appends within one fixed block of memory; reads are clamped by skip(), and written
 * bytes extend size_, so they can be read afterwards.
 */
#include "foundation/streams/BufferedStream.h"

#include <algorithm>
#include <cstring>

namespace zell {

BufferedInputStream::BufferedInputStream(const uint8_t* data, uint64_t capacity, uint64_t size)
    : data_(data), capacity_(capacity), size_(std::min(size, capacity)) {}

int64_t BufferedInputStream::read(char* buffer, size_t count) {
  // Taken before skip() moves position_.
  const uint8_t* source = data_ + position_;
  const int64_t got = skip(count);
  if (got > 0) std::memcpy(buffer, source, static_cast<size_t>(got));
  return got;
}

int64_t BufferedInputStream::skip(size_t count) {
  const uint64_t taken = std::min<uint64_t>(count, size_ - position_);
  // Reading exactly up to the end leaves this false; only asking for more sets it.
  eof_ = taken < count;
  position_ += taken;
  return static_cast<int64_t>(taken);
}

void BufferedInputStream::seek(int64_t position) {
  position_ = std::min(static_cast<uint64_t>(std::max<int64_t>(position, 0)), size_);
  // With 10 bytes, seek(12) stops at 10 and sets eof_, while seek(-1) goes to 0 and clears it.
  eof_ = position_ > 0 && position_ != static_cast<uint64_t>(position);
}

bool BufferedStream::write(const char* data, size_t count) {
  if (capacity_ - size_ < count) return false;
  if (count > 0) std::memcpy(writable_ + size_, data, count);
  size_ += count;
  return true;
}

}  // namespace zell
