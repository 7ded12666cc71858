// Packages of an independent writer open here, ours are the same bytes, and damaged ones never pass as whole.
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "foundation/packages/ZellResourceFile.h"
#include "foundation/serialization/DescribeRecord.h"
#include "foundation/serialization/OArchiveZellSerial.h"
#include "foundation/streams/AesStreams.h"
#include "foundation/streams/BufferedStream.h"
#include "foundation/streams/StreamAdapters.h"

namespace {

using namespace std::string_literals;

const char* const key_text = "a key for tests";
const zell::ResourceKey key = zell::ResourceKeyFromString(key_text);

// Collects a payload and throws unless the copy stopped because the input ended. Without that
// check a payload that breaks off would look like a shorter, valid one.
std::string read_all(zell::IInputStream& stream) {
  std::ostringstream text;
  zell::OutputStreamAdapter output(text);
  int64_t count = -1;
  if (zell::CopyStream(output, stream, count) != zell::StreamCopyResult::CopyEndOfInput)
    throw std::runtime_error("the payload is damaged");
  return text.str();
}

// Does not prepare the package itself: callers run PrepareForWrite() first, apart from the test
// that wants the write to fail.
std::string write_package(const ZellResourceFile& package) {
  std::ostringstream text;
  zell::OutputStreamAdapter stream(text);
  zell::OArchiveZellSerial(stream).write_root(zell::serializer_of<ZellResourceFile>(), &package);
  return text.str();
}

// The reader stops after the header, and SetMemory() then tells the resources where their payloads
// lie. The package gets a bare pointer, so callers keep the bytes alive while they open payloads.
std::shared_ptr<ZellResourceFile> open_package(const std::string& bytes) {
  const auto* data = reinterpret_cast<const uint8_t*>(bytes.data());
  zell::BufferedInputStream stream(data, bytes.size(), bytes.size());
  auto package = read_resource_file_header(stream);
  package->SetMemory(data, bytes.size());
  return package;
}

ZellResource make_resource(const std::string& name, const std::string& payload) {
  ZellResource resource;
  resource.name = name;
  resource.type = "test";
  resource.source = std::make_shared<std::istringstream>(payload);
  return resource;
}

// The package that the independent program writes.
class ForeignPackage : public testing::Test {
 protected:
  void SetUp() override {
    // The script gets the same key text that this program turns into its key, so both sides must
    // derive equal key bytes for the encrypted payloads to open. A failing command ends the test
    // here, before its body runs.
    const std::string command = "python3 '" PACKAGE_WRITER "' '" + path_ + "' '" + key_text + "'";
    ASSERT_EQ(std::system(command.c_str()), 0);
    std::ifstream file(path_, std::ios::binary);
    bytes_ = std::string(std::istreambuf_iterator<char>(file), {});
  }
  void TearDown() override { std::filesystem::remove(path_); }

  const std::string path_ = testing::TempDir() + "package_test_" + std::to_string(getpid()) + ".zdat";
  std::string bytes_;
};

TEST_F(ForeignPackage, OpensListsAndDecodes) {
  std::ifstream file(path_, std::ios::binary);
  const auto package = read_resource_file_header(file);
  package->SetFileName(path_);

  std::vector<std::string> identities;
  for (const ZellResource& resource : package->resources) {
    identities.push_back(resource.GetIdentity());
    // The key is passed for all resources, also for those that are not encrypted, which open
    // without it too.
    const std::string payload = read_all(*resource.OpenStream(key.data()));
    if (resource.name == "empty") {
      EXPECT_TRUE(resource.OpenRawStream()->is_eof());
      EXPECT_EQ(payload, "");
    } else {
      EXPECT_EQ(payload.substr(0, payload.find(" quick")), resource.name + ": The");
      // A payload is its name, a colon, a space and 300 sentences of 45 bytes; for plain that
      // makes 5 + 2 + 13'500 = 13'507.
      EXPECT_EQ(payload.size(), resource.name.size() + 2 + 300 * 45);
    }
  }
  EXPECT_EQ(identities, (std::vector<std::string>{"text/plain/1.2.3", "text/packed/Unknown", "text/secret/1.0.0-beta+7",
                                                  "text/both/-1.300.70000", "text/empty/1.0.0"}));
  EXPECT_EQ(package->resources[1].properties, (std::map<std::string, std::string>{{"a", ""}, {"b", "2"}}));
  EXPECT_THROW(package->resources[2].OpenStream(), std::runtime_error) << "encrypted";
}

TEST_F(ForeignPackage, IsTheSameWhenWrittenHere) {
  auto package = open_package(bytes_);
  for (ZellResource& resource : package->resources) {
    auto stored = resource.OpenRawStream();
    // Takes off the encryption but leaves compressed bytes packed. The writer has to encrypt once
    // more with the key set below, while the packed bytes pass through as they are.
    if (resource.encryption) stored = std::make_unique<zell::AESDecryptionStream>(std::move(stored), key.data());
    resource.source = std::make_shared<std::istringstream>(read_all(*stored));
    resource.key = key;
    // After reading, the offset is a position in the package, but the writer adds it to the place
    // of the payload. Left as it is, it would be counted twice.
    resource.offset = 0;
  }
  package->PrepareForWrite();
  // Compared inside EXPECT_TRUE so that a failure does not print two binary packages.
  EXPECT_TRUE(write_package(*package) == bytes_);
}

// Opens the package and everything in it.
void use_package(const std::string& bytes) {
  const auto package = open_package(bytes);
  for (const ZellResource& resource : package->resources) read_all(*resource.OpenStream(key.data()));
}

TEST_F(ForeignPackage, EveryTruncationIsAnError) {
  // The first 500 bytes are cut one by one, the rest in steps of 97 to save time. The payloads are
  // read too, so cuts behind the header must also be noticed.
  for (size_t size = 0; size < bytes_.size(); size += size < 500 ? 1 : 97)
    ASSERT_THROW(use_package(bytes_.substr(0, size)), std::runtime_error) << size;

  // The header is still whole, so the package opens. The payload at index 3 is the last one with
  // any bytes, and its missing byte has to be found when it is opened, before anything is read.
  std::filesystem::resize_file(path_, bytes_.size() - 1);
  std::ifstream file(path_, std::ios::binary);
  const auto package = read_resource_file_header(file);
  package->SetFileName(path_);
  EXPECT_THROW(package->resources[3].OpenStream(key.data()), std::runtime_error);
}

// Whatever the header says, reading it ends soon, and with an exception or a package that can be walked through.
TEST_F(ForeignPackage, SurvivesEveryChangedHeaderByte) {
  // The first payload starts right after the header, so its offset is also the length of the
  // header.
  const size_t header_size = open_package(bytes_)->resources[0].offset;
  for (size_t i = 0; i < header_size; ++i)
    for (const int change : {0x01, 0x40, 0x80, 0xFF}) {
      std::string damaged = bytes_;
      // XOR with a value other than zero changes the byte for certain: the lowest bit, a high bit,
      // the top bit or all eight.
      damaged[i] = static_cast<char>(damaged[i] ^ change);
      try {
        // It may succeed, since some changes only touch a name or a version. An exception other
        // than runtime_error fails the test.
        use_package(damaged);
      } catch (const std::runtime_error&) {
      }
    }
}

TEST(ResourcePackage, WithoutResourcesHas18Bytes) {
  // The s suffix keeps the length of the literal; as a plain C string it would end at the first
  // zero byte.
  EXPECT_EQ(write_package({}), "\x0A\x10\x0F\x07\0\0\0\x89QTD\x0D\x0A\x1A\0\0\0\x80"s);
}

TEST(ResourcePackage, CountsStoredOffsetsFromThePayloadsPlace) {
  ZellResourceFile package;
  package.resources.push_back(make_resource("a", std::string(10, 'a')));
  package.resources.push_back(make_resource("b", std::string(20, 'b')));
  package.resources[1].offset = 5;
  package.PrepareForWrite();
  const std::string bytes = write_package(package);
  const auto read = open_package(bytes);
  // The payloads are the last 30 bytes, 10 for a and 20 for b. The offset 5 of b counts from the
  // start of its own 20 bytes, and the reader turns it into a position in the package.
  EXPECT_EQ(read->resources[0].offset, bytes.size() - 30);
  EXPECT_EQ(read->resources[1].offset, bytes.size() - 20 + 5);
}

TEST(ResourcePackage, RefusesOffsetsThatWrapAround) {
  // The first pair wraps to 0 when added up. The second gives 2^64 - 10, which still fits and
  // wraps only when the place of the payload, behind the header, is added, so the checks must
  // cover both sums.
  for (const auto& [offset, size] : {std::pair{~uint64_t{0}, uint64_t{1}}, {uint64_t{1}, ~uint64_t{0} - 10}}) {
    ZellResourceFile package;
    package.resources.push_back(make_resource("a", "0123456789"));
    package.PrepareForWrite();
    package.resources[0].offset = offset;
    package.resources[0].size = size;
    std::ostringstream text;
    zell::OutputStreamAdapter stream(text);
    zell::OArchiveZellSerial archive(stream);
    EXPECT_THROW(archive.write_root(zell::serializer_of<ZellResourceFile>(), &package), std::runtime_error);
    // What the writer put out before it threw is given to the reader, which must refuse it by its
    // own checks.
    EXPECT_THROW(use_package(text.str()), std::runtime_error);
  }
}

TEST(ResourcePackage, RefusesSourcesThatCannotBeReadWhole) {
  ZellResourceFile package;
  package.resources.emplace_back();
  // On Linux the root directory can be opened like a file, but reading from it fails, so a check
  // for opening alone would let it through.
  for (const char* path : {"/no/such/file", "/"}) {
    package.resources[0].fileName = path;
    EXPECT_THROW(package.PrepareForWrite(), std::runtime_error) << path;
    EXPECT_THROW(write_package(package), std::runtime_error) << path;
  }

  package.resources[0] = make_resource("changed", "0123456789");
  package.PrepareForWrite();
  package.resources[0].source = std::make_shared<std::istringstream>("012345678");
  // The source is now one byte shorter than the 10 that PrepareForWrite() measured. The header
  // already promises 10, so the writer must throw instead of leaving a gap.
  EXPECT_THROW(write_package(package), std::runtime_error);
  package.resources[0].source = std::make_shared<std::ifstream>("/dev/zero");  // never ends
  // A source that is too long is an error as well, and the writer has to stop at the measured
  // size, as waiting for the end would take forever.
  EXPECT_THROW(write_package(package), std::runtime_error);
}

TEST(ResourcePackage, AFullDiskIsAnError) {
  // Writes to /dev/full fail for lack of space. Ten bytes can wait in the buffer of the stream, so
  // the error shows only on a flush; a million bytes fail while they are written.
  for (const size_t size : {10, 1'000'000}) {
    ZellResourceFile package;
    package.resources.push_back(make_resource("a", std::string(size, 'a')));
    package.PrepareForWrite();
    std::ofstream full("/dev/full", std::ios::binary);
    zell::OutputStreamAdapter stream(full);
    zell::OArchiveZellSerial archive(stream);
    EXPECT_THROW(archive.write_root(zell::serializer_of<ZellResourceFile>(), &package), std::runtime_error) << size;
  }
}

TEST(ZellResource, RefusesUnknownWaysOfStoring) {
  ZellResource resource;
  EXPECT_THROW(resource.OpenStream(), std::runtime_error) << "neither file nor memory";
  const uint8_t memory[4] = {};
  resource.memory = memory;
  resource.memorySize = resource.size = sizeof(memory);
  resource.encryption = static_cast<ZellResource::EncryptionType>(2);
  // An encryption value that is not known still asks for a key. With one, as the next line shows,
  // the stored bytes come out unchanged.
  EXPECT_THROW(resource.OpenStream(), std::runtime_error);
  EXPECT_EQ(read_all(*resource.OpenStream(key.data())), std::string(4, '\0'));
  // Unlike the encryption value, an unknown compression is refused even when a key is given.
  resource.compression = static_cast<ZellResource::CompressionType>(2);
  EXPECT_THROW(resource.OpenStream(key.data()), std::runtime_error);

  EXPECT_EQ(ZellResource::ParseEncryptionType(""), ZellResource::EncryptionNone);
  // The accepted spelling ends in cfc, although the enumerator ends in Cfb; the text with cfb is
  // refused. An empty text means no encryption.
  EXPECT_EQ(ZellResource::ParseEncryptionType("aes256-cfc"), ZellResource::EncryptionAes256Cfb);
  EXPECT_THROW(ZellResource::ParseEncryptionType("aes256-cfb"), std::runtime_error);
}

}  // namespace
