/*
 * Computes a digest in one pass over data that lies in memory. Whole blocks are mixed into the
 * five state words straight from the caller's bytes; what is left is copied into a small buffer,
 * padded and mixed in the same way. Nothing is kept between calls.
 */
#include "foundation/streams/Sha1.h"

#include <array>
#include <bit>
#include <cstring>

#include "foundation/streams/BigEndian.h"

namespace zell {

namespace {

constexpr size_t block_size = 64;
constexpr size_t length_size = 8;

using State = std::array<uint32_t, 5>;

void add_block(State& state, const uint8_t* block) {
  uint32_t schedule[80];
  for (int i = 0; i < 16; ++i) schedule[i] = load_big_endian<uint32_t>(block + 4 * i);
  for (int i = 16; i < 80; ++i)
    schedule[i] = std::rotl(schedule[i - 3] ^ schedule[i - 8] ^ schedule[i - 14] ^ schedule[i - 16], 1);

  // These are copies: `state` must keep its values from before the block, since they are added to
  // the result of the rounds.
  auto [a, b, c, d, e] = state;
  auto round = [&, &a = a, &b = b, &c = c, &d = d, &e = e](uint32_t mix, uint32_t constant, int i) {
    // Needs the old `a` and `e`, so it is computed before the words move on by one place.
    const uint32_t next = std::rotl(a, 5) + mix + e + constant + schedule[i];
    e = d;
    d = c;
    c = std::rotl(b, 30);
    b = a;
    a = next;
  };
  for (int i = 0; i < 20; ++i) round((b & c) | (~b & d), 0x5A827999, i);
  for (int i = 20; i < 40; ++i) round(b ^ c ^ d, 0x6ED9EBA1, i);
  for (int i = 40; i < 60; ++i) round((b & c) | (b & d) | (c & d), 0x8F1BBCDC, i);
  for (int i = 60; i < 80; ++i) round(b ^ c ^ d, 0xCA62C1D6, i);
  state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d, state[4] + e};
}

}  // namespace

void Sha1(const char* data, size_t length, uint8_t* out) {
  State state{0x67452301, 0xEFCDAB89, 0x98BADCFE, 0x10325476, 0xC3D2E1F0};
  const auto* bytes = reinterpret_cast<const uint8_t*>(data);
  size_t left = length;
  for (; left >= block_size; left -= block_size, bytes += block_size) add_block(state, bytes);

  uint8_t end[2 * block_size] = {};
  // The check keeps a null `data` of length 0 away from memcpy.
  if (left > 0) std::memcpy(end, bytes, left);
  end[left] = 0x80;
  // The byte 0x80 and the length must fit behind the rest: 55 bytes left make exactly 64 and take
  // one block, 56 make 65 and take two.
  const size_t end_size = left + 1 + length_size > block_size ? 2 * block_size : block_size;
  const uint64_t bits = uint64_t{length} * 8;
  store_big_endian(end + end_size - 8, static_cast<uint32_t>(bits >> 32));
  store_big_endian(end + end_size - 4, static_cast<uint32_t>(bits));
  for (size_t i = 0; i < end_size; i += block_size) add_block(state, end + i);

  for (size_t i = 0; i < state.size(); ++i) store_big_endian(out + 4 * i, state[i]);
}

void Sha1ToHex(const uint8_t* digest, char* out) {
  constexpr char digits[] = "0123456789abcdef";
  for (int i = 0; i < 20; ++i) {
    *out++ = digits[digest[i] >> 4];
    *out++ = digits[digest[i] & 15];
  }
  *out = '\0';
}

}  // namespace zell
