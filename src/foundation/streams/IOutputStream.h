// Where bytes go to: files, memory, and filters over other streams.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zell {

class IInputStream;

enum class StreamCopyResult {
  CopyComplete = 0,    // the limit was reached
  CopyEndOfInput = 1,  // the input ended: the normal outcome of an unlimited copy
  CopyReadError = 2,
  CopyWriteError = 3,
};

// A sink for bytes that one thread writes to at a time.
class IOutputStream {
 public:
  virtual ~IOutputStream() = default;

  // Writes all bytes or returns false.
  virtual bool write(const char* data, size_t count) = 0;

  // Copies from `input` through the caller's buffer. `count` is the limit on entry, where a negative one means no
  // limit, and the number of bytes copied on return.
  virtual StreamCopyResult write_from(IInputStream& input, char* buffer, size_t buffer_size, int64_t& count);

  // Pushes buffered bytes on. Returns false when they could not be written.
  virtual bool flush() { return true; }
};

// write_from with a buffer of its own.
StreamCopyResult CopyStream(IOutputStream& output, IInputStream& input, int64_t& count);

}  // namespace zell
