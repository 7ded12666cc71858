/*
 * Checks the frame header encoding, the reader that cuts a byte stream into frames, and the pools
 * behind the buffers. A reader is driven in a fixed cycle: ask space() for room, copy bytes in,
 * report them with received(), then ask next() for a frame. The pool tests call allocBuffer
 * directly and look at capacity, reuse and sharing between threads.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <random>
#include <stdexcept>
#include <thread>

#include "wire/net/FrameReader.h"

namespace vek::net {
namespace {

TEST(FrameHeader, IsEightLittleEndianBytes) {
  const struct {
    FrameHeader header;
    std::array<uint8_t, 8> bytes;
  } cases[] = {
      {{.type = 1, .length = 300}, {1, 1, 0, 0, 0x2C, 1, 0, 0}},
      {{.type = 0xFFFF, .id = 0x85}, {1, 0xFF, 0xFF, 0x85, 0, 0, 0, 0}},
      {{.type = 0x1234, .id = 1, .length = 0xFEDCBA98}, {1, 0x34, 0x12, 1, 0x98, 0xBA, 0xDC, 0xFE}},
  };
  // 300 is 0x12C, so the first case ends in 2C 01 00 00. Decoding is checked by encoding again,
  // which compares all eight bytes at once.
  for (const auto& [header, bytes] : cases) {
    EXPECT_EQ(header.encode(), bytes);
    EXPECT_EQ(FrameHeader::decode(bytes.data()).encode(), bytes);
  }
}

// Leaves the call of next() after the final byte to the caller, who judges its result; until then
// the frame must count as incomplete.
void feed(FrameReader& reader, const std::string& bytes) {
  for (size_t at = 0; at < bytes.size();) {
    const auto space = reader.space();
    const size_t count = std::min(space.size(), bytes.size() - at);
    std::memcpy(space.data(), bytes.data() + at, count);
    reader.received(count);
    at += count;
    if (at < bytes.size()) {
      ASSERT_FALSE(reader.next());
    }
  }
}

TEST(FrameReader, FindsFramesHoweverTheStreamIsCut) {
  std::string stream;
  std::vector<std::string> sent;
  // With the 8-byte header, 504 and 16376 fill 512 and 16384 bytes exactly, the two pool classes;
  // 505 and 16377 go one byte over.
  for (size_t size : {0, 1, 504, 505, 0, 0, 16376, 3, 16377, 100000, 7}) {
    const auto header = FrameHeader{.type = 1, .length = static_cast<uint32_t>(size)}.encode();
    sent.push_back(std::string(header.begin(), header.end()) + std::string(size, static_cast<char>('a' + sent.size())));
    stream += sent.back();
  }
  std::mt19937 random(1);
  for (size_t largest_piece : {1, 3, 8, 600, 20000, 1000000}) {
    FrameReader reader(std::make_shared<BufferPools>());
    std::vector<std::string> received;
    for (size_t at = 0; at < stream.size();) {
      const auto space = reader.space();
      const size_t piece = std::min({1 + random() % largest_piece, space.size(), stream.size() - at});
      std::memcpy(space.data(), stream.data() + at, piece);
      reader.received(piece);
      at += piece;
      while (const auto frame = reader.next()) received.emplace_back(frame->data, frame->data + frame->size);
    }
    EXPECT_TRUE(received == sent) << "pieces of up to " << largest_piece;
  }
}

TEST(FrameReader, RefusesALengthAboveTheMaximumBeforeItAllocates) {
  FrameReader reader(std::make_shared<BufferPools>());
  feed(reader, std::string("\1\1\0\0\0\0\0\4", 8));  // exactly 64 MiB
  EXPECT_FALSE(reader.next());
  EXPECT_GE(reader.space().size(), 64u << 20);
  FrameReader other(std::make_shared<BufferPools>());
  // Length bytes 1, 0, 0, 4 make 0x04000001, a single byte above the maximum.
  feed(other, std::string("\1\1\0\0\1\0\0\4", 8));
  EXPECT_THROW(other.next(), std::length_error);
}

TEST(BufferPools, HandsOutTheSmallestClassThatFits) {
  const auto pools = std::make_shared<BufferPools>();
  const size_t sizes[][2] = {{0, 512}, {512, 512}, {513, 16384}, {16384, 16384}, {16385, 16385}};
  for (const auto& [size, capacity] : sizes) EXPECT_EQ(pools->allocBuffer(size).capacity(), capacity);
}

TEST(BufferPools, GivesABlockOutAgainWithoutItsOldBytes) {
  const auto pools = std::make_shared<BufferPools>();
  PooledBuffer buffer = pools->allocBuffer(100);
  const uint8_t* const block = buffer.data();
  std::memset(buffer.data(), 'x', buffer.capacity());
  // The block has to go back first: in a direct assignment the new buffer would be allocated while
  // the old one is still held.
  buffer = PooledBuffer();
  buffer = pools->allocBuffer(100);
  EXPECT_EQ(buffer.data(), block);
  EXPECT_EQ(std::string(buffer.data(), buffer.data() + buffer.capacity()), std::string(512, '\0'));
}

TEST(BufferPools, NeverGiveOneBlockToTwoThreads) {
  auto pools = std::make_shared<BufferPools>();
  std::vector<std::jthread> threads;
  for (char mark = 'a'; mark < 'e'; ++mark) {
    threads.emplace_back([pools, mark] {
      std::vector<PooledBuffer> held(40);
      for (int i = 0; i < 4000; ++i) {
        // A slot comes round again after 40 steps, which leaves time for another thread to
        // overwrite the mark if both were given the same block.
        PooledBuffer& buffer = held[i % held.size()];
        if (buffer.capacity() > 0) {
          ASSERT_EQ(buffer.data()[i % 512], mark);
        }
        buffer = pools->allocBuffer(i % 3 ? 512 : 600);
        std::memset(buffer.data(), mark, 512);
      }
    });
  }
  pools.reset();  // the buffers keep them
}

}  // namespace
}  // namespace vek::net
