// What our streams and resource files add to the bare libraries, which decode from memory to memory.
#include <benchmark/benchmark.h>
#include <bzlib.h>
#include <zlib.h>
#include <zstd.h>

#include <filesystem>
#include <string>
#include <vector>

#include "foundation/config/ResourceFile.h"
#include "foundation/streams/BufferedStream.h"
#include "foundation/streams/CompressionStream.h"
#include "tests/TemporaryDirectory.h"

namespace {

// Numbers as text: they compress to about half, as recordings do.
const std::string& data() {
  // Built on the first call and kept, so later calls only return a reference and the benchmarks
  // share the same text. The shift binds tighter than the comparison below: the text grows until
  // it has at least 16 << 20 = 16,777,216 bytes.
  static const std::string made = [] {
    std::string text;
    // The generator relies on unsigned overflow wrapping modulo 2^32. The shift drops the low 8
    // bits, which repeat soonest in such a sequence. The first step gives 1015568748, and >> 8
    // turns that into the text "3967065 ".
    uint32_t noise = 1;
    while (text.size() < 16 << 20) text += std::to_string((noise = noise * 1664525 + 1013904223) >> 8) + " ";
    return text;
  }();
  return made;
}

// Compresses the text with the bare library, once per codec, since each instantiation has its own
// static string. Any codec other than Zlib takes the bzip2 branch.
template <class Codec>
const std::string& packed() {
  static const std::string made = [] {
    // Twice the input is the capacity offered to the library. Both libraries read the capacity
    // from the size variable and replace it with the length written.
    std::string bytes(data().size() * 2, '\0');
    uLongf size = bytes.size();
    unsigned bz_size = static_cast<unsigned>(bytes.size());
    if constexpr (std::is_same_v<Codec, zell::Zlib>)
      compress(reinterpret_cast<Bytef*>(bytes.data()), &size, reinterpret_cast<const Bytef*>(data().data()),
               data().size());
    else
      BZ2_bzBuffToBuffCompress(bytes.data(), &bz_size, const_cast<char*>(data().data()),
                               static_cast<unsigned>(data().size()), 9, 0, 0);
    // Only the variable of the branch that ran holds the compressed length; the other one still
    // holds the capacity.
    bytes.resize(std::is_same_v<Codec, zell::Zlib> ? size : bz_size);
    return bytes;
  }();
  return made;
}

// Counts the unpacked bytes, not the compressed ones, so the rates of different codecs can be
// compared.
void count_bytes(benchmark::State& state) {
  state.SetBytesProcessed(state.iterations() * static_cast<int64_t>(data().size()));
}

void zlib(benchmark::State& state) {
  const std::string& input = packed<zell::Zlib>();
  std::string output(data().size(), '\0');
  for (auto _ : state) {
    // Reset each turn, because uncompress takes the capacity from it and overwrites it with the
    // unpacked length.
    uLongf size = output.size();
    uncompress(reinterpret_cast<Bytef*>(output.data()), &size, reinterpret_cast<const Bytef*>(input.data()),
               input.size());
  }
  count_bytes(state);
}
BENCHMARK(zlib)->Unit(benchmark::kMillisecond);

void bzip2(benchmark::State& state) {
  // A copy, since the bzip2 call takes its source as a non-const pointer.
  std::string input = packed<zell::BZip2>();
  std::string output(data().size(), '\0');
  for (auto _ : state) {
    unsigned size = static_cast<unsigned>(output.size());
    BZ2_bzBuffToBuffDecompress(output.data(), &size, input.data(), static_cast<unsigned>(input.size()), 0, 0);
  }
  count_bytes(state);
}

template <class Codec>
void stream(benchmark::State& state) {
  // The text is drained in pieces of at most 1 MiB, where the bare libraries write it whole into
  // one large buffer.
  std::string output(1 << 20, '\0');
  const auto* bytes = reinterpret_cast<const uint8_t*>(packed<Codec>().data());
  const size_t size = packed<Codec>().size();
  for (auto _ : state) {
    // A stream read to its end is used up, so each turn builds a new one over the same compressed
    // bytes, and its construction is part of the time.
    zell::DecompressionStream<Codec> stream(std::make_unique<zell::BufferedInputStream>(bytes, size, size));
    while (stream.read(output.data(), output.size()) > 0) benchmark::DoNotOptimize(output.data());
  }
  count_bytes(state);
}
BENCHMARK(stream<zell::Zlib>)->Unit(benchmark::kMillisecond);
BENCHMARK(bzip2)->Unit(benchmark::kMillisecond);
BENCHMARK(stream<zell::BZip2>)->Unit(benchmark::kMillisecond);

// A compressed recording on disk.
struct ZstdFile {
  ZstdFile() {
    // ZSTD_compressBound gives the worst-case size. The next line compresses into that room first
    // and then cuts the string to the length returned.
    bytes.resize(ZSTD_compressBound(data().size()));
    bytes.resize(ZSTD_compress(bytes.data(), bytes.size(), data().data(), data().size(), 3));
    path = directory.write("recording.zst", bytes);
  }
  std::string bytes;
  // Initialised before the constructor's body, which writes the file into it.
  const TemporaryDirectory directory;
  std::filesystem::path path;
};

const ZstdFile& zstd_file() {
  static const ZstdFile made;
  return made;
}

void zstd(benchmark::State& state) {
  const std::string& input = zstd_file().bytes;
  for (auto _ : state) {
    // Allocated and zeroed inside the loop, unlike the output of the zlib and bzip2 baselines, so
    // that this cost is part of the time.
    std::string output(data().size(), '\0');
    ZSTD_decompress(output.data(), output.size(), input.data(), input.size());
    benchmark::DoNotOptimize(output.data());
  }
  count_bytes(state);
}
BENCHMARK(zstd)->Unit(benchmark::kMillisecond);

void zstd_resource_file(benchmark::State& state) {
  for (auto _ : state) benchmark::DoNotOptimize(zell::LoadFileToStream(zstd_file().path));
  count_bytes(state);
}
BENCHMARK(zstd_resource_file)->Unit(benchmark::kMillisecond);

}  // namespace
