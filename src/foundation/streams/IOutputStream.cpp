/*
 * Copies an input stream to an output stream piece by piece, so that a copy of any length needs
 * only one buffer of memory.
 */
#include "foundation/streams/IOutputStream.h"

#include <algorithm>
#include <vector>

#include "foundation/streams/IInputStream.h"

namespace zell {

StreamCopyResult IOutputStream::write_from(IInputStream& input, char* buffer, size_t buffer_size, int64_t& count) {
  const int64_t limit = count;
  count = 0;
  while (limit < 0 || count < limit) {
    // With a limit of 100000 and a buffer of 65536, the first read asks for 65536 bytes and, if it
    // gets them, the second for 34464.
    const size_t wanted = limit < 0 ? buffer_size : std::min<uint64_t>(limit - count, buffer_size);
    const int64_t got = input.read(buffer, wanted);
    if (got == 0) return StreamCopyResult::CopyEndOfInput;
    if (got < 0) return StreamCopyResult::CopyReadError;
    count += got;
    if (!write(buffer, static_cast<size_t>(got))) return StreamCopyResult::CopyWriteError;
  }
  return StreamCopyResult::CopyComplete;
}

StreamCopyResult CopyStream(IOutputStream& output, IInputStream& input, int64_t& count) {
  std::vector<char> buffer(64 * 1024);
  return output.write_from(input, buffer.data(), buffer.size(), count);
}

}  // namespace zell
