/*
 * Turns the block cipher into a byte stream by xoring data with the encryption of the previous 16
 * cipher bytes, so both directions need only AesEncryptBlock. The register is encrypted in place
 * into key stream, then overwritten with cipher bytes as they come. Its cursor outlives each call,
 * so pieces of any size give the same result as one long call, provided they come in order and
 * without gaps.
 */
#include "foundation/streams/AesStreams.h"

#include <algorithm>
#include <cstring>

namespace zell {

namespace {

// Two words at a time, at any address.
void xor_block(const uint8_t* a, const uint8_t* b, uint8_t* result) {
  // Both inputs are copied before result is written, so result may be one of them.
  uint64_t x[2], y[2];
  std::memcpy(x, a, aes_block_size);
  std::memcpy(y, b, aes_block_size);
  x[0] ^= y[0];
  x[1] ^= y[1];
  std::memcpy(result, x, aes_block_size);
}

}  // namespace

AES256Base::AES256Base(const uint8_t* key) : cipher_(std::make_unique<AesContext>()) {
  AesSetKey(*cipher_, key, 256);
  next_key_stream();
}

void AES256Base::next_key_stream() {
  AesEncryptBlock(*cipher_, shift_register_.data(), shift_register_.data());
  cursor_ = 0;
}

void AES256Base::encrypt(const uint8_t* plain, uint8_t* cipher, size_t count) {
  while (count > 0) {
    if (cursor_ == aes_block_size) next_key_stream();
    // Whole blocks need an unused register. After a first write of 20 bytes cursor_ is 4, so a
    // write of 30 does 12 single bytes, one block and 2 single bytes.
    if (cursor_ == 0 && count >= aes_block_size) {
      xor_block(shift_register_.data(), plain, shift_register_.data());
      std::memcpy(cipher, shift_register_.data(), aes_block_size);
      cursor_ = aes_block_size;
      plain += aes_block_size;
      cipher += aes_block_size;
      count -= aes_block_size;
    } else {
      *cipher++ = shift_register_[cursor_++] ^= *plain++;
      --count;
    }
  }
}

void AES256Base::decrypt(uint8_t* data, size_t count) {
  while (count > 0) {
    if (cursor_ == aes_block_size) next_key_stream();
    if (cursor_ == 0 && count >= aes_block_size) {
      uint8_t cipher[aes_block_size];
      // The next step overwrites data, but the register needs these cipher bytes for the following
      // block.
      std::memcpy(cipher, data, aes_block_size);
      xor_block(shift_register_.data(), cipher, data);
      std::memcpy(shift_register_.data(), cipher, aes_block_size);
      cursor_ = aes_block_size;
      data += aes_block_size;
      count -= aes_block_size;
    } else {
      const uint8_t cipher = *data;
      *data++ = shift_register_[cursor_] ^ cipher;
      shift_register_[cursor_++] = cipher;
      --count;
    }
  }
}

int64_t AESDecryptionStream::read(char* buffer, size_t count) {
  const int64_t got = inner_->read(buffer, count);
  // Only bytes really read may advance the register.
  if (got > 0) decrypt(reinterpret_cast<uint8_t*>(buffer), static_cast<size_t>(got));
  return got;
}

int64_t AESDecryptionStream::skip(size_t count) {
  char scratch[1024];
  size_t skipped = 0;
  while (skipped < count) {
    const int64_t got = read(scratch, std::min(sizeof(scratch), count - skipped));
    if (got <= 0) break;
    skipped += static_cast<size_t>(got);
  }
  return static_cast<int64_t>(skipped);
}

bool AESEncryptionStream::transform(const uint8_t* input, size_t& input_count, uint8_t* output, size_t& output_count,
                                    bool /*finish*/) {
  input_count = output_count = std::min(input_count, output_count);
  encrypt(input, output, input_count);
  return true;
}

}  // namespace zell
