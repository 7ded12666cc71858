// Where bytes come from: files, memory, and filters over other streams.
#pragma once

#include <cstddef>
#include <cstdint>
#include <stdexcept>

namespace zell {

// A source of bytes that one thread reads at a time. Failures are results, not exceptions; only seek() on a stream
// that cannot seek throws.
class IInputStream {
 public:
  virtual ~IInputStream() = default;

  virtual bool is_eof() const = 0;
  // Reads up to `count` bytes. Returns how many, 0 at the end, -1 on an error.
  virtual int64_t read(char* buffer, size_t count) = 0;
  // Advances up to `count` bytes. Returns how many, -1 on an error.
  virtual int64_t skip(size_t count) = 0;
  // Bytes that can still be read, -1 when unknown.
  virtual int64_t available() const = 0;
  // The position from the stream's start, -1 when unknown.
  virtual int64_t tell() const { return -1; }
  virtual void clear_error() {}
  virtual void seek(int64_t /*position*/) { throw std::runtime_error("Seek is not implemented for this stream type"); }
};

}  // namespace zell
