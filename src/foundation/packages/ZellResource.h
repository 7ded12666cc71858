// One resource of a package: a named, typed and versioned block of bytes.
#pragma once

#include <array>
#include <cstdint>
#include <istream>
#include <map>
#include <memory>
#include <string>

#include "foundation/packages/SemVersion.h"
#include "foundation/streams/IInputStream.h"

namespace zell {

using ResourceKey = std::array<uint8_t, 32>;

// The key of encrypted payloads: the SHA-1 digest of the text, filled up with zeros.
ResourceKey ResourceKeyFromString(const char* text);

}  // namespace zell

// Describes a payload and opens it. The payload itself stays in the package, which is a file or a block of memory that
// somebody else keeps; every opened stream is independent of the others.
struct ZellResource {
  enum CompressionType : int32_t { CompressionNone = 0, CompressionZlib = 1 };
  enum EncryptionType : int32_t { EncryptionNone = 0, EncryptionAes256Cfb = 1 };

  std::string name;
  std::string type;
  SemVersion version;
  std::map<std::string, std::string> properties;  // free texts, carried along

  std::string fileName;             // of the package
  const uint8_t* memory = nullptr;  // the package in memory, used before the file
  uint64_t memorySize = 0;
  uint64_t offset = 0;  // of the payload from the start of the package, once the header has been read
  uint64_t size = 0;    // of the payload as it is stored
  CompressionType compression = CompressionNone;
  EncryptionType encryption = EncryptionNone;

  // For writing a package: where the payload comes from, the file `fileName` when empty, and what to encrypt it with.
  std::shared_ptr<std::istream> source;
  zell::ResourceKey key{};

  // TYPE/NAME/VERSION
  std::string GetIdentity() const;

  // The payload as it is stored. Throws when the package cannot be opened or ends before the payload does.
  std::unique_ptr<zell::IInputStream> OpenRawStream() const;
  // The decoded payload. Without a key, encrypted resources are refused. A wrong key is not noticed here.
  std::unique_ptr<zell::IInputStream> OpenStream() const;
  std::unique_ptr<zell::IInputStream> OpenStream(const uint8_t* key) const;
  std::unique_ptr<zell::IInputStream> WrapDecompression(std::unique_ptr<zell::IInputStream> stream) const;

  // "" or "aes256-cfc"; others throw.
  static EncryptionType ParseEncryptionType(const char* text);

  static const zell::descriptor& GetDescriptor();
};
