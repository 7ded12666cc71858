// Writing and loading recordings of a stereo camera with 640x480 pixels, beside the bare work that cannot be avoided:
// compressing the images with libjpeg-turbo, and writing the bytes to the same disk.
#include <benchmark/benchmark.h>
#include <fcntl.h>
#include <unistd.h>

#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <random>

#include "cameras/recording/Bin2Recording.h"
#include "cameras/recording/GrayJpeg.h"
#include "cameras/recording/IdxImages.h"
#include "cameras/recording/RecordingFormat.h"

namespace {

// A raw frame has 640 * 960 = 614,400 bytes, so 300 of them come to about 184 MB. The writing
// benchmarks run this many iterations, and each recording to be loaded holds this many frames.
constexpr int kFrames = 300;  // of each measurement: bounds the room on the disk
// Both camera images share one frame, one below the other, hence 960 rows where the headers below
// say 2 and 480.
constexpr int kWidth = 640, kRows = 960;

// Bright shapes on a dark, slightly noisy ground, as an infrared camera sees hands.
const std::vector<kr::RecordingFrame>& frames() {
  // Made once, on the first call. The benchmarks call this before their timed loop, so that
  // drawing the pictures is not measured. The `% 8` further down relies on there being 8 pictures.
  static const std::vector<kr::RecordingFrame> made = [] {
    std::minstd_rand random(1);
    std::vector<kr::RecordingFrame> result(8);
    for (size_t number = 0; number < result.size(); ++number) {
      for (int row = 0; row < kRows; ++row) {
        for (int column = 0; column < kWidth; ++column) {
          // `row % 480` draws the same disc into both images. Its centre moves right by 20 columns
          // from picture to picture, from 250 to 390, so with a radius of 150 it stays within the
          // 640 columns.
          const double distance = std::hypot(row % 480 - 240, column - 250 - 20.0 * static_cast<double>(number));
          // 200 in the middle, falling to about 125 at the rim, and 12 outside. With the noise of
          // 0 to 5 the largest value is 205, which fits into a byte.
          const double light = distance < 150 ? 200 - distance / 2 : 12;
          result[number].pixels.push_back(static_cast<uint8_t>(light + static_cast<double>(random() % 6)));
        }
      }
    }
    return result;
  }();
  return made;
}

std::string scratch(const char* name) {
  return std::filesystem::temp_directory_path() / name;
}

void record(benchmark::State& state, int format) {
  const std::string path = scratch("recording_bench");
  std::filesystem::remove(path);
  const kr::RecordingHeader header{2, 480, kWidth, "{}", false};
  const auto recording = kr::MakeRecordingFormat(format, path, header, path + ".json");
  size_t next = 0;
  const auto& pictures = frames();
  for (auto _ : state) recording->write_frame(pictures[next++ % 8]);
  // The benchmark library prints its results through the same stream, so clear() has to follow
  // before this function returns.
  std::cout.setstate(std::ios::failbit);  // no line for every recording among the results
  recording->finish();
  std::cout.clear();
  std::filesystem::remove(path);
  std::filesystem::remove(path + ".json");
}

void Bin2_Write(benchmark::State& state) {
  record(state, 1);
}
void Bin_Write(benchmark::State& state) {
  record(state, 0);
}

void Baseline_JpegEncode(benchmark::State& state) {
  size_t next = 0;
  const auto& pictures = frames();
  for (auto _ : state) {
    jpeg_compress_struct jpeg;
    jpeg_error_mgr errors;
    jpeg.err = jpeg_std_error(&errors);
    jpeg_create_compress(&jpeg);
    unsigned char* bytes = nullptr;
    unsigned long size = 0;
    // Given a null buffer, libjpeg allocates the memory itself and enlarges it as needed. The
    // result belongs to the caller, which is why std::free follows at the end.
    jpeg_mem_dest(&jpeg, &bytes, &size);
    jpeg.image_width = kWidth;
    jpeg.image_height = kRows;
    jpeg.input_components = 1;
    jpeg.in_color_space = JCS_GRAYSCALE;
    // Needs in_color_space to be set and would overwrite a quality chosen earlier, so it stands
    // between the two.
    jpeg_set_defaults(&jpeg);
    jpeg_set_quality(&jpeg, 50, TRUE);
    jpeg_start_compress(&jpeg, TRUE);
    const std::vector<uint8_t>& pixels = pictures[next++ % 8].pixels;
    while (jpeg.next_scanline < jpeg.image_height) {
      auto* row = const_cast<JSAMPROW>(pixels.data() + size_t{jpeg.next_scanline} * kWidth);
      jpeg_write_scanlines(&jpeg, &row, 1);
    }
    jpeg_finish_compress(&jpeg);
    jpeg_destroy_compress(&jpeg);
    std::free(bytes);
  }
}

void Baseline_PlainWrite(benchmark::State& state) {
  const std::string path = scratch("recording_bench_plain");
  std::filesystem::remove(path);
  const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0600);
  size_t next = 0;
  const auto& pictures = frames();
  // There is no fsync: measured is how long the kernel takes to accept the bytes, which may still
  // be in its cache afterwards.
  for (auto _ : state) {
    const std::vector<uint8_t>& pixels = pictures[next++ % 8].pixels;
    if (::write(file, pixels.data(), pixels.size()) < 0) state.SkipWithError("no room");
  }
  ::close(file);
  std::filesystem::remove(path);
}

// A finished recording that lives as long as the program.
struct Recording {
  explicit Recording(int format) : path(scratch(format == 0 ? "loading_bench.bin" : "loading_bench.bin2")) {
    std::cout.setstate(std::ios::failbit);
    const auto recording = kr::MakeRecordingFormat(format, path, {2, 480, kWidth, "{}", false}, path + ".json");
    for (int i = 0; i < kFrames; ++i) recording->write_frame(frames()[i % 8]);
    recording->finish();
    std::cout.clear();
  }
  ~Recording() {
    std::filesystem::remove(path);
    std::filesystem::remove(path + ".json");
  }
  std::string path;
};

void Bin2_Load(benchmark::State& state) {
  // Static, because the library may call this function several times while it looks for a fitting
  // number of iterations. The recording is written once, before the timing.
  static const Recording recording(1);
  for (auto _ : state) benchmark::DoNotOptimize(kr::Bin2Recording(recording.path).frames.size());
}

void Baseline_JpegDecode(benchmark::State& state) {
  std::vector<std::vector<uint8_t>> images;
  kr::GrayJpegEncoder encoder(kWidth, kRows);
  for (const kr::RecordingFrame& frame : frames()) {
    const auto bytes = encoder.encode(frame.pixels);
    images.emplace_back(bytes.begin(), bytes.end());
  }
  for (auto _ : state) {
    // Holds all 300 images until the iteration ends, so allocating and freeing about 184 MB is
    // part of the time.
    std::vector<std::unique_ptr<uint8_t[]>> kept;
    for (int i = 0; i < kFrames; ++i) {
      uint8_t* const pixels =
          kept.emplace_back(std::make_unique_for_overwrite<uint8_t[]>(size_t{kWidth} * kRows)).get();
      jpeg_decompress_struct jpeg;
      jpeg_error_mgr errors;
      jpeg.err = jpeg_std_error(&errors);
      jpeg_create_decompress(&jpeg);
      jpeg_mem_src(&jpeg, images[i % 8].data(), images[i % 8].size());
      jpeg_read_header(&jpeg, TRUE);
      jpeg_start_decompress(&jpeg);
      while (jpeg.output_scanline < jpeg.output_height) {
        // Decodes straight into the final memory. The pointer stays valid while `kept` grows,
        // since that moves the owning pointers and not the pixels.
        JSAMPROW row = pixels + size_t{jpeg.output_scanline} * kWidth;
        jpeg_read_scanlines(&jpeg, &row, 1);
      }
      jpeg_finish_decompress(&jpeg);
      jpeg_destroy_decompress(&jpeg);
    }
  }
}

// Written on the first call. In a full run Baseline_PlainRead comes first and fetches the path
// before its loop, so the writing is not timed there, and Bin_Load finds the file ready.
const std::string& raw_recording() {
  static const Recording recording(0);
  return recording.path;
}

void Bin_Load(benchmark::State& state) {
  for (auto _ : state) {
    std::ifstream file(raw_recording(), std::ios::binary);
    benchmark::DoNotOptimize(kr::ReadIdxImages(file).pixels.get());
  }
}

void Baseline_PlainRead(benchmark::State& state) {
  const std::string& path = raw_recording();
  for (auto _ : state) {
    const size_t size = std::filesystem::file_size(path);
    const auto bytes = std::make_unique_for_overwrite<uint8_t[]>(size);
    const int file = ::open(path.c_str(), O_RDONLY);
    if (::read(file, bytes.get(), size) < 0) state.SkipWithError("unreadable");
    ::close(file);
  }
}

}  // namespace

// Real time counts, since processor time would leave out waiting for the disk.
BENCHMARK(Baseline_JpegEncode)->Iterations(kFrames)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(Bin2_Write)->Iterations(kFrames)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(Baseline_PlainWrite)->Iterations(kFrames)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(Bin_Write)->Iterations(kFrames)->UseRealTime()->Unit(benchmark::kMicrosecond);
BENCHMARK(Baseline_JpegDecode)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(Bin2_Load)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(Baseline_PlainRead)->UseRealTime()->Unit(benchmark::kMillisecond);
BENCHMARK(Bin_Load)->UseRealTime()->Unit(benchmark::kMillisecond);
