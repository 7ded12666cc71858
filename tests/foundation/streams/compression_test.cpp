// Whatever the pieces, data comes back whole; damaged data never passes as whole.
#include <gtest/gtest.h>

#include <sstream>

#include "foundation/streams/CompressionStream.h"
#include "foundation/streams/StreamAdapters.h"

namespace zell {
namespace {

// Text that compresses, mixed with noise that does not, so that both codecs need several buffers.
std::string sample(size_t size) {
  std::string text;
  uint32_t noise = 1;
  // The phrase is added whenever the length so far is a multiple of 3, otherwise a number. The
  // text may overshoot and is then cut, so a shorter sample is the beginning of a longer one.
  while (text.size() < size) {
    noise = noise * 1664525 + 1013904223;
    text += text.size() % 3 ? std::to_string(noise) : "the same words again ";
  }
  text.resize(size);
  return text;
}

// Compresses data in writes of at most `piece` bytes, with a flush after each if asked. Level -1
// leaves the choice of level to the codec.
template <class Codec>
std::string compress(const std::string& data, int level = -1, size_t piece = 1 << 20, bool flush = false) {
  std::ostringstream target;
  {
    // The inner scope matters: no call finishes the stream, so its end is written when it is
    // destroyed. Taking the target's text before that would give a truncated result.
    CompressionStream<Codec> stream(std::make_unique<OutputStreamAdapter>(target), level);
    for (size_t i = 0; i < data.size(); i += piece) {
      EXPECT_TRUE(stream.write(data.data() + i, std::min(piece, data.size() - i)));
      EXPECT_TRUE(!flush || stream.flush());
    }
  }
  return target.str();
}

template <class Codec>
std::unique_ptr<IInputStream> decompression(const std::string& data) {
  return std::make_unique<DecompressionStream<Codec>>(
      std::make_unique<InputStreamAdapter>(std::make_unique<std::istringstream>(data)));
}

// Reads to the end; "error" stands for a failed read.
std::string read_all(IInputStream& stream, size_t piece) {
  std::string data;
  std::string buffer(piece, '\0');
  // The loop ends at the stream's end or at an error, not at a count of 0. After an error the part
  // already decoded is dropped, so a late failure looks the same as an early one.
  while (!stream.is_eof()) {
    const int64_t got = stream.read(buffer.data(), piece);
    if (got < 0) return "error";
    data.append(buffer, 0, static_cast<size_t>(got));
  }
  return data;
}

// Carries no state; it only lets each typed test run once per codec, which the test sees as
// TypeParam.
template <class Codec>
class Compression : public testing::Test {};
using Codecs = testing::Types<Zlib, BZip2>;
TYPED_TEST_SUITE(Compression, Codecs);

TYPED_TEST(Compression, GivesBackWhatWasWritten) {
  // Size 0 counts as well: without a single write the compressor must still produce a complete
  // stream, since the decompressor treats empty input as an error.
  for (const size_t size : {0, 1, 5'000, 2'000'000}) {
    const std::string data = sample(size);
    for (const int level : {-1, 1, 9}) {
      // Pieces of 70,001 bytes divide none of the larger sizes evenly: 2,000,000 bytes take 28
      // full writes and a shorter one.
      const std::string packed = compress<TypeParam>(data, level, 70'001);
      EXPECT_TRUE(read_all(*decompression<TypeParam>(packed), 1 << 20) == data) << size << " at level " << level;
      EXPECT_TRUE(read_all(*decompression<TypeParam>(packed), 777) == data) << size << " at level " << level;
    }
  }
  EXPECT_EQ(read_all(*decompression<TypeParam>(compress<TypeParam>("byte by byte", -1, 1)), 1), "byte by byte");
}

TYPED_TEST(Compression, FlushMayBeRepeated) {
  const std::string data = sample(500'000);
  std::ostringstream target;
  {
    CompressionStream<TypeParam> stream(std::make_unique<OutputStreamAdapter>(target), 9);
    EXPECT_TRUE(stream.flush());
    EXPECT_TRUE(stream.write(data.data(), data.size()));
    EXPECT_TRUE(stream.flush());
    // With nothing new written, another flush must not add a byte; otherwise repeated calls would
    // swell the output with empty blocks.
    const size_t flushed = target.str().size();
    EXPECT_TRUE(stream.flush());
    EXPECT_EQ(target.str().size(), flushed);
  }
  EXPECT_TRUE(read_all(*decompression<TypeParam>(target.str()), 4096) == data);
  // Here each 100,000-byte piece is flushed, and the five parts must still decode as one stream.
  EXPECT_TRUE(read_all(*decompression<TypeParam>(compress<TypeParam>(data, 1, 100'000, true)), 4096) == data);
}

TYPED_TEST(Compression, ATruncatedOrFollowedStreamIsAnError) {
  const std::string data = sample(3'000);
  const std::string packed = compress<TypeParam>(data);
  // Tries each proper prefix, the empty one included. An error may come at once or only after some
  // good data; read_all reports both alike.
  for (size_t size = 0; size < packed.size(); ++size)
    ASSERT_EQ(read_all(*decompression<TypeParam>(packed.substr(0, size)), 1000), "error") << size;
  EXPECT_EQ(read_all(*decompression<TypeParam>(packed + "x"), 1000), "error");
}

TYPED_TEST(Compression, AChangedByteNeverPassesAsWhole) {
  const std::string data = sample(3'000);
  const std::string packed = compress<TypeParam>(data);
  for (size_t i = 0; i < packed.size(); ++i) {
    std::string damaged = packed;
    damaged[i] = static_cast<char>(damaged[i] ^ 0x10);
    const std::string decoded = read_all(*decompression<TypeParam>(damaged), 1000);
    // Some bits carry no data, such as those that only fill up a byte, so an unharmed result is
    // accepted. What must not happen is different data without an error.
    ASSERT_TRUE(decoded == "error" || decoded == data) << i;
  }
}

TYPED_TEST(Compression, RefusesOtherLevels) {
  std::ostringstream target;
  // The values just outside the accepted range of -1 to 9.
  for (const int level : {-2, 10})
    EXPECT_THROW(CompressionStream<TypeParam>(std::make_unique<OutputStreamAdapter>(target), level),
                 std::invalid_argument);
}

TEST(CompressionStream, SeveralBZip2StreamsInARowAreOne) {
  const std::string data = sample(200'000);
  const std::string first = compress<BZip2>(data), second = compress<BZip2>("the rest");
  // The empty stream in the middle must not be mistaken for the end: reading has to go on into the
  // third.
  const std::string packed = first + compress<BZip2>("") + second;
  for (const size_t piece : {1, 777, 1 << 20})
    EXPECT_TRUE(read_all(*decompression<BZip2>(packed), piece) == data + "the rest") << piece;
  // Starts at 1 because with 0 only the first stream is left, which is whole. Even one byte of a
  // further stream makes its missing rest an error.
  for (size_t size = 1; size < second.size(); ++size)
    ASSERT_EQ(read_all(*decompression<BZip2>(first + second.substr(0, size)), 1 << 20), "error") << size;
}

TEST(CompressionStream, BZip2HasNoLevelZero) {
  std::ostringstream target;
  EXPECT_THROW(CompressionStream<BZip2>(std::make_unique<OutputStreamAdapter>(target), 0), std::invalid_argument);
  // Zlib's level 0 stores data without compressing it, so the refusal of 0 must stay limited to
  // BZip2.
  EXPECT_EQ(read_all(*decompression<Zlib>(compress<Zlib>("stored", 0)), 100), "stored");
}

TEST(CompressionStream, AZlibFlushMakesAllDataReadable) {
  const std::string data = sample(500'000);
  std::ostringstream target;
  CompressionStream<Zlib> stream(std::make_unique<OutputStreamAdapter>(target), 1);
  stream.write(data.data(), data.size());
  // The compressor is still open, so its closing bytes are not in the target yet. A single read of
  // exactly the written size must succeed on what the flush pushed out.
  stream.flush();
  std::string decoded(data.size(), '\0');
  decompression<Zlib>(target.str())->read(decoded.data(), decoded.size());
  EXPECT_TRUE(decoded == data);
}

TEST(CompressionStream, WritingAfterAFailureThrows) {
  std::ostringstream broken;
  broken.setstate(std::ios::badbit);
  CompressionStream<Zlib> stream(std::make_unique<OutputStreamAdapter>(broken), 1);
  // The compressor may hold back a single byte, so the broken target can show in the write or only
  // in the flush. Once it has shown, a further write throws instead of returning false.
  EXPECT_FALSE(stream.write("x", 1) && stream.flush());
  EXPECT_THROW(stream.write("x", 1), std::runtime_error);
}

}  // namespace
}  // namespace zell
