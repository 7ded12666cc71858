// Our AES and SHA-1 give the same bytes as the openssl command line, in whatever pieces the data comes.
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "foundation/streams/Aes.h"
#include "foundation/streams/AesStreams.h"
#include "foundation/streams/Sha1.h"
#include "foundation/streams/StreamAdapters.h"

namespace zell {
namespace {

// 32 characters make a 256-bit key; the block test takes prefixes of it for shorter keys.
// key_bytes points into this string, so it has to be defined after it.
const std::string key = "0123456789abcdefghijklmnopqrstuv";
const uint8_t* const key_bytes = reinterpret_cast<const uint8_t*>(key.data());

// The generator starts from a fixed value, so equal sizes give equal data and a failure can be
// repeated. It takes the top byte of each step because the low bits of such a generator repeat
// after a few steps.
std::string sample(size_t size) {
  std::string data(size, '\0');
  uint32_t noise = 7;
  for (char& c : data) c = static_cast<char>((noise = noise * 1664525 + 1013904223) >> 24);
  return data;
}

std::string hex(const std::string& bytes) {
  std::string text;
  char digits[3];
  // The loop variable must be unsigned: a signed 0x80 would widen to ffffff80 and be cut to "ff"
  // by the three-byte buffer.
  for (const unsigned char c : bytes) {
    std::snprintf(digits, sizeof(digits), "%02x", c);
    text += digits;
  }
  return text;
}

// What `openssl ARGUMENTS` prints when it reads `input`.
std::string openssl(const std::string& arguments, const std::string& input) {
  // The process id keeps test processes that run side by side from overwriting each other's input.
  const auto file = std::filesystem::path(testing::TempDir()) / ("cipher_test_" + std::to_string(getpid()));
  // The unnamed stream is closed at the end of this statement, so the data is in the file before
  // openssl opens it.
  std::ofstream(file, std::ios::binary) << input;
  FILE* pipe = popen(("openssl " + arguments + " < '" + file.string() + "'").c_str(), "r");
  std::string output;
  char buffer[4096];
  while (const size_t got = fread(buffer, 1, sizeof(buffer), pipe)) output.append(buffer, got);
  // A nonzero exit status, as from a missing openssl or a refused argument, fails the test here
  // rather than only as a puzzling mismatch.
  EXPECT_EQ(pclose(pipe), 0);
  std::filesystem::remove(file);
  return output;
}

// CFB needs no padding, so the result is as long as the input, even for sizes that are no multiple
// of 16.
std::string openssl_encrypt(const std::string& plain) {
  return openssl("enc -aes-256-cfb -nosalt -K " + hex(key) + " -iv " + std::string(32, '0'), plain);
}

std::string encrypt(const std::string& plain, size_t piece) {
  std::ostringstream target;
  AESEncryptionStream stream(std::make_unique<OutputStreamAdapter>(target), key_bytes);
  for (size_t i = 0; i < plain.size(); i += piece)
    EXPECT_TRUE(stream.write(plain.data() + i, std::min(piece, plain.size() - i)));
  // The stream is still open here, so each write must already have passed on its bytes, including
  // those of an unfinished block.
  return target.str();
}

AESDecryptionStream decryption(const std::string& cipher) {
  return {std::make_unique<InputStreamAdapter>(std::make_unique<std::istringstream>(cipher)), key_bytes};
}

TEST(AesStreams, AgreeWithOpensslInUnevenPieces) {
  // The sizes and pieces lie on, just below and just above multiples of the 16-byte block, where a
  // position within the block is easily lost between calls.
  for (const size_t size : {0, 1, 15, 16, 17, 31, 32, 33, 1000, 200'003}) {
    const std::string plain = sample(size);
    const std::string cipher = openssl_encrypt(plain);
    for (const size_t piece : {1, 15, 16, 17, 1000, 100'000}) {
      EXPECT_TRUE(encrypt(plain, piece) == cipher) << size << " in pieces of " << piece;

      auto stream = decryption(cipher);
      // The spare byte leaves room to ask for more than the plain text holds, so surplus output
      // would be noticed and a correct stream ends the loop with 0.
      std::string decoded(size + 1, '\0');
      size_t done = 0;
      while (const int64_t got = stream.read(decoded.data() + done, std::min(piece, decoded.size() - done)))
        done += static_cast<size_t>(got);
      EXPECT_TRUE(decoded.substr(0, done) == plain) << size << " in pieces of " << piece;
    }
  }
}

TEST(AesStreams, SkippingKeepsTheCipherInStep) {
  const std::string plain = sample(5000);
  const std::string cipher = openssl_encrypt(plain);
  for (const size_t skipped : {1, 16, 100, 1024, 4000}) {
    auto stream = decryption(cipher);
    // Reading 7 bytes first puts the skip in the middle of a block. In CFB each block depends on
    // the cipher text before it, so skipped data must still pass through the cipher state.
    char buffer[7];
    stream.read(buffer, 7);
    EXPECT_EQ(stream.skip(skipped), static_cast<int64_t>(skipped));
    EXPECT_EQ(stream.available(), static_cast<int64_t>(5000 - 7 - skipped));
    stream.read(buffer, 7);
    EXPECT_EQ(std::string(buffer, 7), plain.substr(7 + skipped, 7)) << skipped;
  }
  EXPECT_EQ(decryption(cipher).skip(6000), 5000);
}

TEST(Aes, BlocksAgreeWithOpensslForEveryKeyLength) {
  const std::string plain = sample(aes_block_size);
  for (const int bits : {128, 192, 256}) {
    AesContext context;
    ASSERT_TRUE(AesSetKey(context, key_bytes, bits));
    std::string block = plain;
    auto* bytes = reinterpret_cast<uint8_t*>(block.data());
    // Source and target are the same block, so this also checks that working in place is allowed.
    AesEncryptBlock(context, bytes, bytes);
    // ECB on a single block without padding is the bare block cipher. The key is cut to match: 128
    // bits take its first 16 characters.
    const std::string arguments =
        "enc -aes-" + std::to_string(bits) + "-ecb -nopad -nosalt -K " + hex(key.substr(0, bits / 8));
    EXPECT_EQ(hex(block), hex(openssl(arguments, plain)));
    AesDecryptBlock(context, bytes, bytes);
    EXPECT_EQ(hex(block), hex(plain));
  }
  AesContext context;
  EXPECT_FALSE(AesSetKey(context, key_bytes, 64));
}

TEST(Sha1, AgreesWithOpensslAroundTheBlockSize) {
  // SHA-1 appends at least one byte and an 8-byte length: 55 + 1 + 8 fills one 64-byte block,
  // while 56 spills into a second. 119 and 120 are the same border one block later.
  for (const size_t size : {0, 3, 55, 56, 63, 64, 65, 119, 120, 128, 100'000}) {
    const std::string data = sample(size);
    uint8_t digest[20];
    char text[41];
    Sha1(data.data(), data.size(), digest);
    Sha1ToHex(digest, text);
    EXPECT_EQ(std::string(text) + " *stdin\n", openssl("dgst -sha1 -r", data)) << size;
  }
}

}  // namespace
}  // namespace zell
