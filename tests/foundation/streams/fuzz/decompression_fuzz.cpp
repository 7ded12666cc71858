// Feeds the decompressing streams. The first byte chooses the codec and the size of the reads.
#include <cstdlib>
#include <memory>
#include <vector>

#include "foundation/streams/BufferedStream.h"
#include "foundation/streams/CompressionStream.h"

namespace {

template <class Codec>
void decode(const uint8_t* data, size_t size, size_t piece) {
  constexpr size_t enough = 4 << 20;
  zell::DecompressionStream<Codec> stream(std::make_unique<zell::BufferedInputStream>(data, size, size));
  std::vector<char> buffer(piece);
  size_t total = 0;
  while (!stream.is_eof() && total < enough) {
    const int64_t got = stream.read(buffer.data(), piece);
    if (got < 0) break;
    // A read that is neither full nor the last would go on for ever.
    if (static_cast<size_t>(got) < piece && !stream.is_eof()) std::abort();
    total += static_cast<size_t>(got);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (size == 0) return 0;
  const size_t piece = data[0] & 2 ? 70'000 : 1 + data[0] / 4;
  if (data[0] & 1)
    decode<zell::BZip2>(data + 1, size - 1, piece);
  else
    decode<zell::Zlib>(data + 1, size - 1, piece);
  return 0;
}
