#include "foundation/streams/CompressionStream.h"

#include <bzlib.h>
#include <zlib.h>

#include <stdexcept>

namespace zell {

namespace {

// The libraries take their input through pointers to non-const bytes, which they do not change.
template <class Stream>
void set_buffers(Stream& stream, const uint8_t* input, size_t input_count, uint8_t* output, size_t output_count) {
  stream.next_in = reinterpret_cast<decltype(stream.next_in)>(const_cast<uint8_t*>(input));
  stream.avail_in = static_cast<unsigned>(input_count);
  stream.next_out = reinterpret_cast<decltype(stream.next_out)>(output);
  stream.avail_out = static_cast<unsigned>(output_count);
}

void check_start(bool started) {
  if (!started) throw std::runtime_error("Failed to start the compression library");
}

void check_level(int level, int lowest) {
  if (level != -1 && (level < lowest || level > 9))
    throw std::invalid_argument("Compression stream level must be in the range [0, 9]");
}

}  // namespace

// Each state runs its library on the buffers of `stream`. step() returns false on a failure, finish() when there is no
// more to come.

template <>
struct DecoderState<Zlib> {
  DecoderState() { check_start(inflateInit(&stream) == Z_OK); }
  ~DecoderState() { inflateEnd(&stream); }

  bool step() {
    const int result = inflate(&stream, Z_NO_FLUSH);
    complete = result == Z_STREAM_END;
    // Z_BUF_ERROR only says that nothing could be done.
    return complete || result == Z_OK || result == Z_BUF_ERROR;
  }

  z_stream stream{};
  bool complete = false;
};

template <>
struct DecoderState<BZip2> {
  DecoderState() { check_start(BZ2_bzDecompressInit(&stream, 0, 0) == BZ_OK); }
  ~DecoderState() { BZ2_bzDecompressEnd(&stream); }

  bool step() {
    // Parallel compressors write several streams in a row, which count as one.
    if (complete && stream.avail_in > 0) restart();
    // The library must not be called again behind its end mark or after an error.
    if (result == BZ_OK) result = BZ2_bzDecompress(&stream);
    complete = result == BZ_STREAM_END;
    return complete || result == BZ_OK;
  }

  // Leaves the buffers of `stream` as they are.
  void restart() {
    BZ2_bzDecompressEnd(&stream);
    result = BZ2_bzDecompressInit(&stream, 0, 0);
  }

  bz_stream stream{};
  int result = BZ_OK;
  bool complete = false;
};

template <>
struct EncoderState<Zlib> {
  explicit EncoderState(int level) {
    check_level(level, 0);
    check_start(deflateInit(&stream, level) == Z_OK);
  }
  ~EncoderState() { deflateEnd(&stream); }

  bool step(bool flush) {
    const int result = deflate(&stream, flush ? Z_FULL_FLUSH : Z_NO_FLUSH);
    return result == Z_OK || (flush && result == Z_BUF_ERROR);
  }
  bool finish() { return deflate(&stream, Z_FINISH) == Z_OK; }

  z_stream stream{};
};

template <>
struct EncoderState<BZip2> {
  explicit EncoderState(int level) {
    check_level(level, 1);
    check_start(BZ2_bzCompressInit(&stream, level == -1 ? 9 : level, 0, 0) == BZ_OK);
  }
  ~EncoderState() { BZ2_bzCompressEnd(&stream); }

  bool step(bool flush) {
    const int result = BZ2_bzCompress(&stream, flush ? BZ_FLUSH : BZ_RUN);
    return result == BZ_RUN_OK || result == BZ_FLUSH_OK;
  }
  bool finish() { return BZ2_bzCompress(&stream, BZ_FINISH) == BZ_FINISH_OK; }

  bz_stream stream{};
};

template <class Codec>
Decompressor<Codec>::Decompressor() : state_(std::make_unique<DecoderState<Codec>>()) {}

template <class Codec>
Decompressor<Codec>::~Decompressor() = default;

template <class Codec>
bool Decompressor<Codec>::decode(const uint8_t* input, size_t& input_count, uint8_t* output, size_t& output_count) {
  set_buffers(state_->stream, input, input_count, output, output_count);
  const bool good = state_->step();
  input_count -= state_->stream.avail_in;
  output_count -= state_->stream.avail_out;
  return good;
}

template <class Codec>
bool Decompressor<Codec>::is_complete() const {
  return state_->complete;
}

template <class Codec>
Compressor<Codec>::Compressor(int level) : state_(std::make_unique<EncoderState<Codec>>(level)) {}

template <class Codec>
Compressor<Codec>::~Compressor() = default;

template <class Codec>
bool Compressor<Codec>::encode(const uint8_t* input, size_t& input_count, uint8_t* output, size_t& output_count,
                               bool flush) {
  set_buffers(state_->stream, input, input_count, output, output_count);
  const bool good = state_->step(flush);
  input_count -= state_->stream.avail_in;
  output_count -= state_->stream.avail_out;
  return good;
}

template <class Codec>
bool Compressor<Codec>::finish(uint8_t* output, size_t& output_count) {
  set_buffers(state_->stream, nullptr, 0, output, output_count);
  const bool more = state_->finish();
  output_count -= state_->stream.avail_out;
  return more;
}

template <class Codec>
CompressionStream<Codec>::~CompressionStream() {
  try {
    uint8_t end[256];
    bool more = true;
    while (more) {
      size_t count = sizeof(end);
      more = compressor_.finish(end, count);
      if (count > 0) this->inner().write(reinterpret_cast<const char*>(end), count);
    }
  } catch (const std::exception&) {
    // A destructor has nobody to tell; the inner stream knows that it failed.
  }
}

template class Decompressor<Zlib>;
template class Decompressor<BZip2>;
template class Compressor<Zlib>;
template class Compressor<BZip2>;
template class CompressionStream<Zlib>;
template class CompressionStream<BZip2>;

}  // namespace zell
