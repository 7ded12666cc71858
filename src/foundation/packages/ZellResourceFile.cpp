/*
 * Writes and reads whole packages: the length of the header as a varint, the header's fields, then
 * the payloads in the order of the list. A writer calls PrepareForWrite() first, because the sizes
 * stand in the header ahead of the payloads and Write() checks each source against them. Reading
 * takes in the header alone and turns stored offsets into positions in the package, from which
 * ZellResource later opens the payloads.
 */
#include "foundation/packages/ZellResourceFile.h"

#include <fstream>
#include <stdexcept>

#include "foundation/serialization/DescribeRecord.h"
#include "foundation/serialization/IArchiveZellSerial.h"
#include "foundation/streams/AesStreams.h"
#include "foundation/streams/ForwardingOutputStream.h"
#include "foundation/streams/StreamAdapters.h"

namespace {

// Offsets and sizes come from the file.
uint64_t checked_sum(uint64_t a, uint64_t b) {
  uint64_t sum;
  if (__builtin_add_overflow(a, b, &sum)) throw std::runtime_error("A resource lies outside of its package");
  return sum;
}

// The bytes that will become the payload, from their start.
std::unique_ptr<zell::InputStreamAdapter> open_source(const ZellResource& resource) {
  std::unique_ptr<zell::InputStreamAdapter> source;
  if (resource.source) {
    source = std::make_unique<zell::InputStreamAdapter>(*resource.source);
  } else {
    auto file = std::make_unique<std::ifstream>(resource.fileName, std::ios::binary);
    file->peek();  // a directory opens like a file, and fails only here
    // The test is bad() and not good(), because the peek into an empty file sets the end-of-file
    // flag, and an empty source is allowed.
    if (!file->is_open() || file->bad()) throw std::runtime_error("Failed to open the file " + resource.fileName);
    source = std::make_unique<zell::InputStreamAdapter>(std::move(file));
  }
  // A shared source may stand at its end from an earlier pass, as PrepareForWrite() and Write()
  // both open it, so it is cleared and rewound each time.
  source->clear_error();
  source->seek(0);
  return source;
}

void write_payload(const ZellResource& resource, zell::IOutputStream& stream) {
  const auto source = open_source(resource);
  // The AES stream takes over the output it is given. The forwarding stream is one it can own,
  // while the archive keeps its own stream.
  std::unique_ptr<zell::IOutputStream> output = std::make_unique<zell::ForwardingOutputStream>(&stream);
  if (resource.encryption == ZellResource::EncryptionAes256Cfb)
    output = std::make_unique<zell::AESEncryptionStream>(std::move(output), resource.key.data());

  // One byte more than expected is requested, so that a source that has grown is noticed. For a
  // size of 10 the limit is 11: ten bytes and the end of input pass, eight bytes fail the
  // comparison, and a longer source stops at the limit before its end.
  int64_t copied = static_cast<int64_t>(resource.size) + 1;
  const auto result = CopyStream(*output, *source, copied);
  if (result == zell::StreamCopyResult::CopyWriteError)
    throw std::runtime_error("Failed to write the resource " + resource.GetIdentity());
  if (result != zell::StreamCopyResult::CopyEndOfInput || static_cast<uint64_t>(copied) != resource.size)
    throw std::runtime_error("Failed to read the source of the resource " + resource.GetIdentity());
}

template <class Stream>
std::shared_ptr<ZellResourceFile> read_header(Stream& stream) {
  auto holder = std::make_shared<zell::internal::Allocation<ZellResourceFile>>();
  zell::IArchiveZellSerial(stream).deserialize_into(zell::serializer_of<ZellResourceFile>(), &holder->value,
                                                    &holder->cleanups);
  // Shares ownership with the holder but points at the value inside, so the cleanups live as long
  // as the package.
  return {holder, &holder->value};
}

}  // namespace

void ZellResourceFile::SetFileName(const std::string& name) {
  for (ZellResource& resource : resources) resource.fileName = name;
}

void ZellResourceFile::SetMemory(const uint8_t* data, uint64_t size) {
  for (ZellResource& resource : resources) {
    resource.memory = data;
    resource.memorySize = size;
  }
}

void ZellResourceFile::ReadHeader(zell::IArchiveRegistry& archive) {
  archive.read_descriptor(GetDescriptor(), this, archive.read_varint());
  // Offsets are stored relative to where the payload would begin anyway.
  const uint64_t payloads = archive.position();
  uint64_t end = payloads;
  for (ZellResource& resource : resources) {
    // If the payloads begin at 100, the sizes are 30 and 50 and the stored offsets 0, the offsets
    // become 100 and 130, `end` reaches 180 and 80 bytes are skipped. A stored offset other than 0
    // moves its own resource, not the ones behind it.
    resource.offset = checked_sum(resource.offset, end);
    end = checked_sum(end, resource.size);
  }
  archive.skip(end - payloads);
}

void ZellResourceFile::PrepareForWrite() {
  signature = ResourcePackageSignature;
  for (ZellResource& resource : resources) {
    const int64_t size = open_source(resource)->available();
    if (size < 0) throw std::runtime_error("Failed to read the source of the resource " + resource.GetIdentity());
    resource.size = static_cast<uint64_t>(size);
  }
}

void ZellResourceFile::Write(zell::OArchiveRegistry& archive) const {
  archive.write_varint(archive.descriptor_size(GetDescriptor(), this));
  archive.write_descriptor(GetDescriptor(), this);
  // A failure here leaves the header and the earlier payloads in the output.
  for (const ZellResource& resource : resources) write_payload(resource, archive.stream());
}

uint64_t ZellResourceFile::EncodedSize(zell::OArchiveRegistry& archive) const {
  const uint64_t header = archive.descriptor_size(GetDescriptor(), this);
  uint64_t total = archive.varint_size(header) + header;
  // This must agree with Write(), so it relies on encryption keeping the length of a payload.
  for (const ZellResource& resource : resources) total += resource.size;
  return total;
}

const zell::descriptor& ZellResourceFile::GetDescriptor() {
  static const zell::descriptor fields{zell::field(&ZellResourceFile::signature),
                                       zell::field(&ZellResourceFile::resources)};
  return fields;
}

std::shared_ptr<ZellResourceFile> read_resource_file_header(zell::IInputStream& stream) {
  return read_header(stream);
}
std::shared_ptr<ZellResourceFile> read_resource_file_header(std::istream& stream) {
  return read_header(stream);
}
