// The images of a .bin recording.
#pragma once

#include <cstdint>
#include <istream>
#include <memory>

namespace kr {

constexpr uint32_t kIdxImages = 0x00000803;  // how the file begins: unsigned bytes in three dimensions

// All images in one piece of memory, as they lie in the file.
struct IdxImages {
  uint32_t count = 0;
  int rows = 0, columns = 0;  // of one image
  std::unique_ptr<uint8_t[]> pixels;

  size_t image_size() const { return static_cast<size_t>(rows) * static_cast<size_t>(columns); }
};

// Checks the header against the length of the stream before it takes memory. Throws std::runtime_error.
IdxImages ReadIdxImages(std::istream& stream);

}  // namespace kr
