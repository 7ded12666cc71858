// Reading resource packages: an encrypted payload beside OpenSSL's decryption of the same bytes, and opening a
// directory of 50 packages beside merely reading the start of each file.
#include <benchmark/benchmark.h>
#include <openssl/evp.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "foundation/packages/ZellResourceFile.h"
#include "foundation/packages/ZellResourceLoader.h"
#include "foundation/serialization/DescribeRecord.h"
#include "foundation/serialization/OArchiveZellSerial.h"
#include "foundation/streams/StreamAdapters.h"
#include "tests/TemporaryDirectory.h"

namespace {

// Measures reading one large encrypted resource through its stream beside plain OpenSSL, and
// opening a directory of packages beside reading the first bytes of its files. make_resource and
// write_package produce the packages as strings; PackageInMemory loads such a string directly,
// while Directory writes it to disk 50 times. Both are static locals, made on first use and kept
// until the program ends, so references to their contents stay valid.
constexpr size_t payload_size = 16 << 20;
// Divides the payload evenly: 16,777,216 / 65,536 = 256 pieces. The OpenSSL loop passes full
// pieces only and relies on this to stop exactly at the end.
constexpr size_t piece_size = 64 << 10;

// Used both to write the resources and to decrypt them, so the two sides must keep sharing it.
const zell::ResourceKey key = zell::ResourceKeyFromString("bench");

// The payload is moved into a stream that the resource holds on to, to be read when the package is
// written.
ZellResource make_resource(const std::string& name, std::string payload) {
  ZellResource resource;
  resource.type = "model";
  resource.name = name;
  resource.version = SemVersion("1.0.0");
  resource.encryption = ZellResource::EncryptionAes256Cfb;
  resource.key = key;
  resource.source = std::make_shared<std::istringstream>(std::move(payload));
  return resource;
}

// Takes its own copy of the package, since preparing and writing need a non-const object. The
// preparation has to come before the writing.
std::string write_package(ZellResourceFile package) {
  package.PrepareForWrite();
  std::ostringstream text;
  zell::OutputStreamAdapter stream(text);
  zell::OArchiveZellSerial(stream).write_root(zell::serializer_of<ZellResourceFile>(), &package);
  return text.str();
}

struct PackageInMemory {
  PackageInMemory() {
    ZellResourceFile package;
    package.resources.push_back(make_resource("large", std::string(payload_size, 'x')));
    bytes = write_package(package);
    loader.LoadFromMemory(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
  }
  // The loader gets a pointer to these bytes, so they must neither change nor go away while it is
  // in use. Declared before the loader, they are destroyed after it.
  std::string bytes;
  // The list of directories is empty, so the package comes from LoadFromMemory alone.
  ZellResourceLoader loader{std::make_shared<std::vector<std::string>>()};
};

// Resources are looked up by type and name: "model" and "large" make "model/large".
const ZellResource& large_resource() {
  static const PackageInMemory package;
  return *package.loader.GetResource("model/large");
}

void openssl_decryption(benchmark::State& state) {
  const uint8_t* cipher = large_resource().memory + large_resource().offset;
  std::vector<uint8_t> buffer(piece_size);
  const uint8_t zeros[16] = {};
  for (auto _ : state) {
    // CFB chains each block to the one before, so a context that has reached the end can't start
    // over without being set up again. A new one each turn also matches encrypted_payload, which
    // opens a new stream.
    EVP_CIPHER_CTX* context = EVP_CIPHER_CTX_new();
    EVP_DecryptInit_ex(context, EVP_aes_256_cfb128(), nullptr, key.data(), zeros);
    int written = 0;
    // CFB adds no padding: each piece yields as many bytes as it takes in, so a buffer of one
    // piece is enough.
    for (size_t done = 0; done < payload_size; done += piece_size)
      EVP_DecryptUpdate(context, buffer.data(), &written, cipher + done, piece_size);
    EVP_CIPHER_CTX_free(context);
    benchmark::DoNotOptimize(buffer.data());
  }
  state.SetBytesProcessed(state.iterations() * payload_size);
}
BENCHMARK(openssl_decryption)->Unit(benchmark::kMillisecond);

void encrypted_payload(benchmark::State& state) {
  // The same piece size as in the OpenSSL case, so both hand out the data in equal steps.
  std::vector<char> buffer(piece_size);
  for (auto _ : state) {
    const auto stream = large_resource().OpenStream(key.data());
    while (stream->read(buffer.data(), buffer.size()) > 0) benchmark::DoNotOptimize(buffer.data());
  }
  state.SetBytesProcessed(state.iterations() * payload_size);
}
BENCHMARK(encrypted_payload)->Unit(benchmark::kMillisecond);

// 50 packages of 10 resources each, as large as model archives are.
class Directory {
 public:
  // Each package carries 10 * 100,000 bytes of payload, so the 50 files hold about 50 MB. The
  // package is serialised once and the same bytes are written under the names 0.zdat to 49.zdat.
  Directory() {
    ZellResourceFile package;
    for (int i = 0; i < 10; ++i)
      package.resources.push_back(make_resource("part" + std::to_string(i), std::string(100'000, 'x')));
    const std::string bytes = write_package(package);
    for (int i = 0; i < 50; ++i) directory.write(std::to_string(i) + ".zdat", bytes);
  }
  const TemporaryDirectory directory;
};

const std::filesystem::path& directory() {
  static const Directory made;
  return made.directory.path();
}

void first_4_kb_of_50_files(benchmark::State& state) {
  char buffer[4096];
  for (auto _ : state)
    for (const auto& entry : std::filesystem::directory_iterator(directory()))
      std::ifstream(entry.path(), std::ios::binary).read(buffer, sizeof(buffer));
}
BENCHMARK(first_4_kb_of_50_files)->Unit(benchmark::kMillisecond);

void opening_50_packages(benchmark::State& state) {
  // The parentheses choose the constructor with a count: a list of one entry, the directory's
  // path.
  const auto directories = std::make_shared<std::vector<std::string>>(1, directory().string());
  // A new loader each turn, so that nothing kept by an earlier one shortens the work.
  for (auto _ : state) benchmark::DoNotOptimize(ZellResourceLoader(directories).GetResource("model/part0"));
}
BENCHMARK(opening_50_packages)->Unit(benchmark::kMillisecond);

}  // namespace
