/*
 * Streams that count the bytes passed through an inner stream and cut or refuse requests beyond
 * what is left of the limit.
 */
#include "foundation/streams/BoundedStreams.h"

#include <algorithm>

namespace zell {

int64_t BoundedInputStream::read(char* buffer, size_t count) {
  const int64_t got = inner_->read(buffer, std::min<uint64_t>(count, limit_ - position_));
  // Counts what the inner stream really gave, so a failed read uses up none of the limit.
  if (got > 0) position_ += static_cast<uint64_t>(got);
  return got;
}

int64_t BoundedInputStream::skip(size_t count) {
  const int64_t skipped = inner_->skip(std::min<uint64_t>(count, limit_ - position_));
  if (skipped > 0) position_ += static_cast<uint64_t>(skipped);
  return skipped;
}

int64_t BoundedInputStream::available() const {
  const int64_t left = inner_->available();
  return left < 0 ? -1 : static_cast<int64_t>(std::min<uint64_t>(left, limit_ - position_));
}

bool BoundedOutputStream::write(const char* data, size_t count) {
  // Comparing with the rest avoids the overflow that written_ + count could have.
  if (limit_ - written_ < count || !inner_->write(data, count)) return false;
  written_ += count;
  return true;
}

}  // namespace zell
