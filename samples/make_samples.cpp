// Writes the samples: make_samples DIRECTORY. The build gives the programs' own directory, where they look for models
// and for the recording of the default fake camera.
#include <fmt/format.h>
#include <fmt/ranges.h>
#include <zstd.h>

#include <filesystem>
#include <fstream>
#include <iostream>
#include <opencv2/core/utility.hpp>
#include <stdexcept>

#include "cameras/capture/fake/FakeDeviceDescription.h"
#include "samples/HandCurves.h"
#include "samples/Model.h"
#include "samples/Recording.h"

namespace {

void write_file(const std::filesystem::path& path, const std::string& content) {
  std::filesystem::create_directories(path.parent_path());
  std::ofstream file(path, std::ios::binary);
  file << content << std::flush;
  if (!file) throw std::runtime_error("Can't write " + path.string());
}

std::string compress(const std::vector<uint8_t>& bytes) {
  std::string compressed(ZSTD_compressBound(bytes.size()), '\0');
  constexpr int level = 5;
  const size_t size = ZSTD_compress(compressed.data(), compressed.size(), bytes.data(), bytes.size(), level);
  if (ZSTD_isError(size)) throw std::runtime_error(ZSTD_getErrorName(size));
  compressed.resize(size);
  return compressed;
}

// The curves for tests that aren't written in C++: a list of frames, each with the left and the right palm or null.
std::string curves_text() {
  const auto text = [](bool left, int frame) {
    const auto palm = samples::palm(left, frame);
    return palm ? fmt::format("[{:.3f}]", fmt::join(*palm, ", ")) : "null";
  };
  std::vector<std::string> frames;
  for (int frame = 0; frame < samples::frame_count; ++frame)
    frames.push_back(fmt::format(R"({{"left": {}, "right": {}}})", text(true, frame), text(false, frame)));
  return fmt::format("[{}]\n", fmt::join(frames, ",\n"));
}

}  // namespace

int main(int count, char** arguments) try {
  if (count != 2) throw std::runtime_error("usage: make_samples DIRECTORY");
  cv::setNumThreads(0);  // the thread sanitizer can't see what OpenCV's threads do, and would fail the build
  const std::filesystem::path directory = arguments[1];
  const zell::FakeDeviceDescription camera = zell::MakeDefaultFakeDevice();
  write_file(directory / camera.video, compress(samples::recording()));
  write_file(directory / camera.calibration, samples::calibration_text());
  write_file(directory / "test_assets/desktop-calibration.json", samples::calibration_json());
  write_file(directory / "test_assets/hand_curves.json", curves_text());
  write_file(directory / "sample_hands.zdat", samples::model_archive());
} catch (const std::exception& error) {
  std::cerr << error.what() << '\n';
  return 1;
}
