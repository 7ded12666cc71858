// The AES block cipher (FIPS 197), with lookup tables. Its timing depends on key and data: it hides packages from a
// casual look and must not guard secrets.
#pragma once

#include <cstddef>
#include <cstdint>

namespace zell {

constexpr size_t aes_block_size = 16;

struct AesContext {
  int rounds = 0;
  uint32_t encryption_keys[60];
  uint32_t decryption_keys[60];  // in the order in which decryption uses them
};

// Returns false, and changes nothing, unless the key has 128, 192 or 256 bits.
bool AesSetKey(AesContext& context, const uint8_t* key, int key_bits);

// `input` and `output` are one block each and may be the same.
void AesEncryptBlock(const AesContext& context, const uint8_t* input, uint8_t* output);
void AesDecryptBlock(const AesContext& context, const uint8_t* input, uint8_t* output);

}  // namespace zell
