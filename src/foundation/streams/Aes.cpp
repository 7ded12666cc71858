/*
 * Encrypts and decrypts single 16-byte blocks, with substitution and column mixing folded into
 * tables built at compile time. AesSetKey must succeed on a context first: it sets the round
 * count, expands the key and derives the decryption keys from the result. The block functions then
 * only read the context and share one round routine, each with its own tables, keys and row step.
 * A block is held as four words, one per column, with row 0 in the top byte.
 */
#include "foundation/streams/Aes.h"

#include <algorithm>
#include <array>
#include <bit>

#include "foundation/streams/BigEndian.h"

namespace zell {

namespace {

// Multiplication in the field of 256 elements that the standard defines.
constexpr uint8_t multiply(uint8_t a, uint8_t b) {
  // Xors together the doublings of a that belong to the set bits of b. A doubling that overflows
  // the byte is folded back with 0x1B, so multiply(0x80, 2) gives 0x1B.
  uint8_t product = 0;
  for (; b != 0; b >>= 1) {
    if (b & 1) product ^= a;
    a = static_cast<uint8_t>(a << 1 ^ (a & 0x80 ? 0x1B : 0));
  }
  return product;
}

constexpr uint32_t make_word(uint8_t a, uint8_t b, uint8_t c, uint8_t d) {
  return uint32_t{a} << 24 | uint32_t{b} << 16 | uint32_t{c} << 8 | d;
}

// A column table joins the substitution of one byte with its share in the mixing of a column. There is one for each of
// the four rows.
using ColumnTables = std::array<std::array<uint32_t, 256>, 4>;

struct Tables {
  std::array<uint8_t, 256> substitute{};
  std::array<uint8_t, 256> restore{};
  ColumnTables encrypt{};
  ColumnTables decrypt{};
};

constexpr Tables make_tables() {
  Tables tables;
  // 3 generates all elements but 0, and 0xF6 is its inverse: `inverse` stays the inverse of `element`.
  uint8_t element = 1;
  uint8_t inverse = 1;
  // The start value of element is also the end value, so the test comes last. The 255 turns reach
  // each index but 0.
  do {
    const uint8_t s = static_cast<uint8_t>(inverse ^ std::rotl(inverse, 1) ^ std::rotl(inverse, 2) ^
                                           std::rotl(inverse, 3) ^ std::rotl(inverse, 4) ^ 0x63);
    tables.substitute[element] = s;
    element = multiply(element, 3);
    inverse = multiply(inverse, 0xF6);
  } while (element != 1);
  // Zero has no inverse; with 0 in its place the formula leaves just 0x63.
  tables.substitute[0] = 0x63;

  for (int i = 0; i < 256; ++i) tables.restore[tables.substitute[i]] = static_cast<uint8_t>(i);
  for (int i = 0; i < 256; ++i) {
    const uint8_t s = tables.substitute[i];
    const uint8_t r = tables.restore[i];
    // For i = 0, s is 0x63 and mixed is 0xC66363A5; row 1 stores it turned right by a byte, as
    // 0xA5C66363.
    const uint32_t mixed = make_word(multiply(s, 2), s, s, multiply(s, 3));
    const uint32_t unmixed = make_word(multiply(r, 14), multiply(r, 9), multiply(r, 13), multiply(r, 11));
    for (int row = 0; row < 4; ++row) {
      tables.encrypt[row][i] = std::rotr(mixed, 8 * row);
      tables.decrypt[row][i] = std::rotr(unmixed, 8 * row);
    }
  }
  return tables;
}

constexpr Tables tables = make_tables();

uint8_t byte_of(uint32_t word, int row) {
  return static_cast<uint8_t>(word >> (24 - 8 * row));
}

// Takes row 0 from a, row 1 from b and so on, so the caller shifts the rows by its choice of
// words.
uint32_t substitute_word(const std::array<uint8_t, 256>& box, uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
  return make_word(box[byte_of(a, 0)], box[byte_of(b, 1)], box[byte_of(c, 2)], box[byte_of(d, 3)]);
}

uint32_t mix_word(const ColumnTables& columns, uint32_t a, uint32_t b, uint32_t c, uint32_t d) {
  return columns[0][byte_of(a, 0)] ^ columns[1][byte_of(b, 1)] ^ columns[2][byte_of(c, 2)] ^ columns[3][byte_of(d, 3)];
}

// Both directions are the same rounds with other tables; `step` is how far the rows move: 1 when encrypting, 3 when
// decrypting.
template <int step>
void run_rounds(const ColumnTables& columns, const std::array<uint8_t, 256>& box, const uint32_t* keys, int rounds,
                const uint8_t* input, uint8_t* output) {
  std::array<uint32_t, 4> state;
  for (int i = 0; i < 4; ++i) state[i] = load_big_endian<uint32_t>(input + 4 * i) ^ keys[i];
  for (int round = 1; round < rounds; ++round) {
    keys += 4;
    std::array<uint32_t, 4> next;
    // Each new column reads four old ones, so results wait in next. With step 3, row 3 comes from
    // column i + 9, which is i + 1 modulo 4; row 2 moves by 2 either way.
    for (int i = 0; i < 4; ++i)
      next[i] =
          keys[i] ^ mix_word(columns, state[i], state[(i + step) % 4], state[(i + 2) % 4], state[(i + 3 * step) % 4]);
    state = next;
  }
  keys += 4;
  // The last round has no column mixing, hence the plain box. The input has been read in full by
  // now, so output may overwrite it.
  for (int i = 0; i < 4; ++i)
    store_big_endian(output + 4 * i, keys[i] ^ substitute_word(box, state[i], state[(i + step) % 4], state[(i + 2) % 4],
                                                               state[(i + 3 * step) % 4]));
}

// Decryption uses the keys from last to first, all but the outer two with their columns unmixed.
void derive_decryption_keys(AesContext& context) {
  for (int round = 0; round <= context.rounds; ++round) {
    const uint32_t* source = context.encryption_keys + 4 * (context.rounds - round);
    uint32_t* target = context.decryption_keys + 4 * round;
    std::copy_n(source, 4, target);
    if (round == 0 || round == context.rounds) continue;
    for (int i = 0; i < 4; ++i) {
      // The decrypt tables undo a substitution before they unmix, so substituting first leaves the
      // unmixing alone.
      const uint32_t word = substitute_word(tables.substitute, target[i], target[i], target[i], target[i]);
      target[i] = mix_word(tables.decrypt, word, word, word, word);
    }
  }
}

}  // namespace

bool AesSetKey(AesContext& context, const uint8_t* key, int key_bits) {
  if (key_bits != 128 && key_bits != 192 && key_bits != 256) return false;
  const int key_words = key_bits / 32;
  // Gives 10, 12 or 14 rounds; the longest schedule has 4 * 15 = 60 words, which just fills the
  // arrays.
  context.rounds = key_words + 6;
  uint32_t* words = context.encryption_keys;
  uint8_t round_constant = 1;
  for (int i = 0; i < 4 * (context.rounds + 1); ++i) {
    if (i < key_words) {
      words[i] = load_big_endian<uint32_t>(key + 4 * i);
      continue;
    }
    uint32_t word = words[i - 1];
    if (i % key_words == 0) {
      word = std::rotl(word, 8);
      word = substitute_word(tables.substitute, word, word, word, word) ^ uint32_t { round_constant } << 24;
      round_constant = multiply(round_constant, 2);
    } else if (key_words > 6 && i % key_words == 4) {
      // Reached with 256-bit keys only, halfway between two rotated words.
      word = substitute_word(tables.substitute, word, word, word, word);
    }
    words[i] = words[i - key_words] ^ word;
  }
  derive_decryption_keys(context);
  return true;
}

void AesEncryptBlock(const AesContext& context, const uint8_t* input, uint8_t* output) {
  run_rounds<1>(tables.encrypt, tables.substitute, context.encryption_keys, context.rounds, input, output);
}

void AesDecryptBlock(const AesContext& context, const uint8_t* input, uint8_t* output) {
  run_rounds<3>(tables.decrypt, tables.restore, context.decryption_keys, context.rounds, input, output);
}

}  // namespace zell
