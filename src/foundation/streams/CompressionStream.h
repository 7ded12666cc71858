// zlib and bzip2 as byte streams.
#pragma once

#include "foundation/streams/FilterStreams.h"

namespace zell {

// The codecs: Zlib is one zlib stream, without gzip's header. BZip2 is one or more bzip2 streams in a row.
struct Zlib {};
struct BZip2 {};

// The state of the library behind a codec.
template <class Codec>
struct DecoderState;
template <class Codec>
struct EncoderState;

// Decodes pieces of any size. Not usable any more after a failure.
template <class Codec>
class Decompressor {
 public:
  Decompressor();
  ~Decompressor();
  Decompressor(const Decompressor&) = delete;
  Decompressor& operator=(const Decompressor&) = delete;

  bool decode(const uint8_t* input, size_t& input_count, uint8_t* output, size_t& output_count);
  // Whether the codec's end mark has been read.
  bool is_complete() const;

 private:
  std::unique_ptr<DecoderState<Codec>> state_;
};

// Encodes pieces of any size.
template <class Codec>
class Compressor {
 public:
  explicit Compressor(int level);
  ~Compressor();
  Compressor(const Compressor&) = delete;
  Compressor& operator=(const Compressor&) = delete;

  bool encode(const uint8_t* input, size_t& input_count, uint8_t* output, size_t& output_count, bool flush);
  // Produces the next piece of the end. Returns false when it was the last, or when the codec failed.
  bool finish(uint8_t* output, size_t& output_count);

 private:
  std::unique_ptr<EncoderState<Codec>> state_;
};

// Decodes the stream it owns while it is read.
template <class Codec>
class DecompressionStream : public InputFilterStreamBase {
 public:
  explicit DecompressionStream(std::unique_ptr<IInputStream> inner) : InputFilterStreamBase(std::move(inner)) {}

 protected:
  bool transform(const uint8_t* input, size_t& input_count, uint8_t* output, size_t& output_count) override {
    return decompressor_.decode(input, input_count, output, output_count);
  }
  bool is_complete() const override { return decompressor_.is_complete(); }

 private:
  Decompressor<Codec> decompressor_;
};

// Encodes what is written to it. The compressed data is complete only once this stream has been destroyed.
template <class Codec>
class CompressionStream : public OutputFilterStreamBase {
 public:
  // Levels go from 0 (from 1 with BZip2) to 9; -1 is the codec's usual one. Others throw std::invalid_argument.
  CompressionStream(std::unique_ptr<IOutputStream> inner, int level)
      : OutputFilterStreamBase(std::move(inner)), compressor_(level) {}
  ~CompressionStream() override;

 protected:
  bool transform(const uint8_t* input, size_t& input_count, uint8_t* output, size_t& output_count,
                 bool finish) override {
    return compressor_.encode(input, input_count, output, output_count, finish);
  }

 private:
  Compressor<Codec> compressor_;
};

extern template class Decompressor<Zlib>;
extern template class Decompressor<BZip2>;
extern template class Compressor<Zlib>;
extern template class Compressor<BZip2>;
extern template class CompressionStream<Zlib>;
extern template class CompressionStream<BZip2>;

}  // namespace zell
