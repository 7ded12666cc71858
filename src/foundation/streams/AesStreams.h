// AES-256 in cipher feedback mode (128-bit segments, zero start register) as byte streams.
#pragma once

#include <array>
#include <memory>

#include "foundation/streams/Aes.h"
#include "foundation/streams/FilterStreams.h"

namespace zell {

// The cipher state of one stream. Every stream starts anew from the zero register.
class AES256Base {
 protected:
  explicit AES256Base(const uint8_t* key);

  void encrypt(const uint8_t* plain, uint8_t* cipher, size_t count);
  void decrypt(uint8_t* data, size_t count);

 private:
  void next_key_stream();

  std::unique_ptr<AesContext> cipher_;
  // From cursor_ on, key stream that is still to be used; before it, the cipher bytes of the current block.
  std::array<uint8_t, aes_block_size> shift_register_{};
  size_t cursor_ = 0;
};

// Decrypts the stream it owns while it is read. Positions and lengths are those of the encrypted bytes.
class AESDecryptionStream : public IInputStream, private AES256Base {
 public:
  // `key` has 32 bytes.
  AESDecryptionStream(std::unique_ptr<IInputStream> inner, const uint8_t* key)
      : AES256Base(key), inner_(std::move(inner)) {}

  bool is_eof() const override { return inner_->is_eof(); }
  int64_t read(char* buffer, size_t count) override;
  // Reads and decrypts, since the cipher depends on the bytes before.
  int64_t skip(size_t count) override;
  int64_t available() const override { return inner_->available(); }
  int64_t tell() const override { return inner_->tell(); }

 private:
  std::unique_ptr<IInputStream> inner_;
};

// Encrypts what is written to it. Nothing is held back, so the end needs no care.
class AESEncryptionStream : public OutputFilterStreamBase, private AES256Base {
 public:
  // `key` has 32 bytes.
  AESEncryptionStream(std::unique_ptr<IOutputStream> inner, const uint8_t* key)
      : OutputFilterStreamBase(std::move(inner)), AES256Base(key) {}

 protected:
  bool transform(const uint8_t* input, size_t& input_count, uint8_t* output, size_t& output_count,
                 bool finish) override;
};

}  // namespace zell
