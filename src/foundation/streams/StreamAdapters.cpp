#include "foundation/streams/StreamAdapters.h"

#include <algorithm>
#include <limits>

namespace zell {

namespace {

constexpr size_t max_count = std::numeric_limits<std::streamsize>::max();

}  // namespace

int64_t InputStreamAdapter::read(char* buffer, size_t count) {
  stream_->read(buffer, static_cast<std::streamsize>(std::min(count, max_count)));
  return has_error() ? -1 : stream_->gcount();
}

int64_t InputStreamAdapter::skip(size_t count) {
  if (has_error()) return -1;
  // A file can be positioned behind its end, which would count bytes that are not there.
  const int64_t left = std::max<int64_t>(available(), 0);
  count = std::min(count, static_cast<size_t>(left));
  // After a read that met the end, seekg() would turn the end into an error.
  if (count == 0) return 0;
  stream_->seekg(static_cast<std::streamoff>(count), std::ios::cur);
  return has_error() ? -1 : static_cast<int64_t>(count);
}

// Asks the buffer, not the stream: tellg() fails, and marks the stream as failed, once the end has been reached.
int64_t InputStreamAdapter::tell() const {
  return stream_->rdbuf()->pubseekoff(0, std::ios::cur, std::ios::in);
}

int64_t InputStreamAdapter::available() const {
  const int64_t position = tell();
  if (position < 0) return -1;
  const int64_t end = stream_->rdbuf()->pubseekoff(0, std::ios::end, std::ios::in);
  stream_->rdbuf()->pubseekpos(position, std::ios::in);
  return end < 0 ? -1 : std::max<int64_t>(end - position, 0);
}

bool OutputStreamAdapter::write(const char* data, size_t count) {
  if (count > max_count) return false;
  stream_->write(data, static_cast<std::streamsize>(count));
  return !stream_->fail();
}

}  // namespace zell
