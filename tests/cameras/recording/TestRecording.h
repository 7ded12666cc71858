// Small recordings for the tests of this room.
#pragma once

#include <gtest/gtest.h>

#include <fstream>
#include <iterator>
#include <string>
#include <vector>

#include "cameras/recording/RecordingFrame.h"
#include "tests/TemporaryDirectory.h"

namespace kr {

// A folder of its own for each test, removed with it.
class RecordingTest : public testing::Test {
 protected:
  std::string path(const std::string& name) const { return folder_.path() / name; }

 private:
  const TemporaryDirectory folder_;
};

inline std::vector<uint8_t> read_file(const std::string& path) {
  std::ifstream file(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(file), {}};
}

inline void write_file(const std::string& path, const std::vector<uint8_t>& bytes) {
  std::ofstream(path, std::ios::binary).write(reinterpret_cast<const char*>(bytes.data()), std::ssize(bytes));
}

inline RecordingHeader stereo_header(int32_t width, int32_t height) {
  return {2, height, width, R"({"name":"flat"})", true};
}

// A smooth picture that differs from frame to frame, so that compression leaves it recognisable.
inline RecordingFrame make_frame(const RecordingHeader& header, uint64_t number) {
  RecordingFrame frame;
  const int32_t rows = header.num_cameras * header.frame_height;
  for (int32_t row = 0; row < rows; ++row) {
    for (int32_t column = 0; column < header.frame_width; ++column)
      frame.pixels.push_back(static_cast<uint8_t>(row + column / 2 + 20 * number));
  }
  frame.illuminated = number % 2;
  frame.frame_number = number;
  frame.timestamp = 1000 + 11111 * number;
  frame.exposure = 70;
  frame.pulse_width = 80;
  frame.gain = 3;
  return frame;
}

}  // namespace kr
