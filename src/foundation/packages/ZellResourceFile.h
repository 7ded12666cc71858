// A resource package (.zdat): a header that lists the resources, and their payloads back to back.
#pragma once

#include <istream>
#include <memory>
#include <string>
#include <vector>

#include "foundation/packages/ZellResource.h"
#include "foundation/serialization/DescribeRecord.h"

inline constexpr char ResourcePackageSignature[] = "\x89QTD\x0D\x0A\x1A";

// The header of a package. It travels like any other serializable value: writing it writes the whole package, reading
// it reads the header and passes over the payloads.
struct ZellResourceFile {
  std::string signature = ResourcePackageSignature;  // not checked when reading
  std::vector<ZellResource> resources;               // in the order of their payloads

  // Where the payloads are, for resources that were read.
  void SetFileName(const std::string& name);
  void SetMemory(const uint8_t* data, uint64_t size);

  // The archive must have been made at the start of the package.
  void ReadHeader(zell::IArchiveRegistry& archive);

  // Sets the signature and every size. Throws when a source cannot be read.
  void PrepareForWrite();
  // Nothing is compressed here: a resource that is marked as compressed has a compressed source. Throws when a source
  // cannot be read, differs from its resource's size, or when the output fails.
  void Write(zell::OArchiveRegistry& archive) const;
  // How many bytes Write() writes.
  uint64_t EncodedSize(zell::OArchiveRegistry& archive) const;

  // The fields of the header alone.
  static const zell::descriptor& GetDescriptor();
};

template <>
struct zell::serial_traits<ZellResourceFile> {
  static constexpr bool composite = true;
  static constexpr bool dynamic = false;
  static SerialAtom atom() { return ZellResourceFile::GetDescriptor().atom(); }
  static uint64_t size(OArchiveRegistry& archive, const ZellResourceFile& file) { return file.EncodedSize(archive); }
  static void serialize(OArchiveRegistry& archive, const ZellResourceFile& file) { file.Write(archive); }
  static void deserialize(IArchiveRegistry& archive, ZellResourceFile& file, uint64_t) { file.ReadHeader(archive); }
};

// Read the header of the package that begins where the stream stands. Throws std::runtime_error when it is damaged.
std::shared_ptr<ZellResourceFile> read_resource_file_header(zell::IInputStream& stream);
std::shared_ptr<ZellResourceFile> read_resource_file_header(std::istream& stream);
