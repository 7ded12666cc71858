/*
 * Opens the payload of a resource as a chain of streams, each handed over to the next: the package
 * from memory or file, a window on the payload, then decryption and decompression where the
 * resource asks for them. Both forms of OpenStream() start from OpenRawStream(), which checks that
 * the payload lies within the package, and end in WrapDecompression().
 */
#include "foundation/packages/ZellResource.h"

#include <cstring>
#include <fstream>
#include <stdexcept>

#include "foundation/serialization/DescribeRecord.h"
#include "foundation/streams/AesStreams.h"
#include "foundation/streams/BoundedStreams.h"
#include "foundation/streams/BufferedStream.h"
#include "foundation/streams/CompressionStream.h"
#include "foundation/streams/Sha1.h"
#include "foundation/streams/StreamAdapters.h"

using zell::IInputStream;

namespace zell {

ResourceKey ResourceKeyFromString(const char* text) {
  // SHA-1 fills 20 of the 32 bytes. The braces set the other 12, without which the same text would
  // not give the same key each time.
  ResourceKey key{};
  Sha1(text, std::strlen(text), key.data());
  return key;
}

}  // namespace zell

namespace {

std::unique_ptr<IInputStream> open_package(const ZellResource& resource) {
  if (resource.memory)
    return std::make_unique<zell::BufferedInputStream>(resource.memory, resource.memorySize, resource.memorySize);
  if (resource.fileName.empty())
    throw std::runtime_error(
        "Cannot open a stream on this resource; the filename is not set and there is no pointer to the resource's "
        "memory");
  auto file = std::make_unique<std::ifstream>(resource.fileName, std::ios::binary);
  if (!file->is_open()) throw std::runtime_error("Failed to open the file " + resource.fileName);
  return std::make_unique<zell::InputStreamAdapter>(std::move(file));
}

}  // namespace

std::string ZellResource::GetIdentity() const {
  return type + "/" + name + "/" + version.ToString();
}

std::unique_ptr<IInputStream> ZellResource::OpenRawStream() const {
  auto package = open_package(*this);
  const int64_t available = package->available();
  // A negative count is taken as an empty package, so the check below refuses a payload that has
  // any bytes.
  const uint64_t package_size = available < 0 ? 0 : static_cast<uint64_t>(available);
  // Subtracting avoids the sum of offset and size, which could wrap around with numbers from a
  // damaged header. In a package of 100 bytes with offset 90, a size of 10 passes and 11 throws.
  if (offset > package_size || size > package_size - offset)
    throw std::runtime_error("The package ends before its resource " + GetIdentity());
  package->seek(static_cast<int64_t>(offset));
  return std::make_unique<zell::BoundedInputStream>(std::move(package), size);
}

std::unique_ptr<IInputStream> ZellResource::OpenStream() const {
  if (encryption != EncryptionNone)
    throw std::runtime_error("Cannot construct an input stream on an encrypted resource without the key");
  return WrapDecompression(OpenRawStream());
}

std::unique_ptr<IInputStream> ZellResource::OpenStream(const uint8_t* key) const {
  auto stream = OpenRawStream();
  // Decryption comes before decompression because payloads are compressed first and encrypted
  // last. The key is not used for a resource without encryption, so callers may pass one
  // regardless.
  if (encryption == EncryptionAes256Cfb) stream = std::make_unique<zell::AESDecryptionStream>(std::move(stream), key);
  return WrapDecompression(std::move(stream));
}

std::unique_ptr<IInputStream> ZellResource::WrapDecompression(std::unique_ptr<IInputStream> stream) const {
  // The number can come from a package header and match no enumerator; such a value passes the
  // switch and throws.
  switch (compression) {
    case CompressionNone:
      return stream;
    case CompressionZlib:
      return std::make_unique<zell::DecompressionStream<zell::Zlib>>(std::move(stream));
  }
  throw std::runtime_error("Unrecognized compression type");
}

ZellResource::EncryptionType ZellResource::ParseEncryptionType(const char* text) {
  const std::string_view name = text;
  if (name.empty()) return EncryptionNone;
  if (name == "aes256-cfc") return EncryptionAes256Cfb;
  throw std::runtime_error("Unrecognized encryption type");
}

// `size` is stored before `offset`.
const zell::descriptor& ZellResource::GetDescriptor() {
  using zell::field;
  // Just these fields are stored. The place of the package, the source and the key are not, so a
  // resource that was read needs its file name or memory set before it can be opened.
  static const zell::descriptor fields{field(&ZellResource::name),           field(&ZellResource::type),
                                       field(&ZellResource::version),        field(&ZellResource::properties),
                                       field(&ZellResource::size),           field(&ZellResource::offset),
                                       field(&ZellResource::compression, 1), field(&ZellResource::encryption, 2)};
  return fields;
}
