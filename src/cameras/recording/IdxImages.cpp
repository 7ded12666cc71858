/*
 * Reads a stream front to back: the magic number, three big-endian counts, then the pixels. The
 * counts must agree with the length of the stream before any memory is taken, so a header cannot
 * ask for more than the file holds. The pixel block starts uninitialised and is filled piece by
 * piece; a short read throws, so the caller gets a full block or none.
 */
#include "cameras/recording/IdxImages.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>
#include <limits>
#include <span>
#include <stdexcept>

#include "foundation/streams/BigEndian.h"
#include "foundation/system/ExitRequest.h"

namespace kr {
namespace {

constexpr uint64_t kHeaderSize = 16;

uint32_t read_count(std::istream& stream) {
  std::array<uint8_t, 4> bytes{};
  stream.read(reinterpret_cast<char*>(bytes.data()), bytes.size());
  if (stream.gcount() != 4) {
    throw std::runtime_error(
        fmt::format("Attempted to read 4 bytes, but actually read {} bytes from istream.", stream.gcount()));
  }
  return zell::load_big_endian<uint32_t>(bytes.data());
}

// Expects the 16 header bytes to be read already, so the end lies at 16 or later and the
// subtraction cannot wrap. Leaves the stream at the first pixel.
uint64_t bytes_behind_header(std::istream& stream) {
  stream.seekg(0, std::ios::end);
  const std::streamoff end = stream.tellg();
  stream.seekg(kHeaderSize);
  return end < 0 ? 0 : static_cast<uint64_t>(end) - kHeaderSize;
}

// The recording's header also stands for wider values than bytes; their files are four or eight times as long.
void check_length(uint32_t count, uint32_t rows, uint32_t columns, uint64_t length) {
  uint64_t expected = uint64_t{rows} * columns;
  if (__builtin_mul_overflow(expected, uint64_t{count}, &expected))
    throw std::runtime_error("Insufficient amount of data in file");
  // Keeps zero out of the divisions below. A recording without images passes whatever sides it
  // names, but images with a side of 0 do not.
  if (expected == 0) {
    if (length != 0 || count != 0) throw std::runtime_error("Invalid header in file");
    return;
  }
  // Ten images of 4 x 5 make 200 values: 200, 800 or 1600 bytes pass, 300 leave a remainder, and
  // 400 give the refused size 2.
  const uint64_t value_size = length / expected;
  if (length % expected != 0) throw std::runtime_error("Insufficient amount of data in file");
  if (value_size != 1 && value_size != 4 && value_size != 8) throw std::runtime_error("Unrecognized file content type");
}

// In pieces, since a recording of gigabytes takes many seconds.
void read_pixels(std::istream& stream, std::span<uint8_t> pixels) {
  constexpr size_t kPiece = 16 << 20;
  while (!pixels.empty()) {
    zell::give_up_on_exit();
    const auto piece = pixels.first(std::min(pixels.size(), kPiece));
    if (!stream.read(reinterpret_cast<char*>(piece.data()), static_cast<std::streamsize>(piece.size())))
      throw std::runtime_error("Error reading input stream");
    pixels = pixels.subspan(piece.size());
  }
}

}  // namespace

IdxImages ReadIdxImages(std::istream& stream) {
  std::array<uint8_t, 4> magic{};
  stream.read(reinterpret_cast<char*>(magic.data()), magic.size());
  // A stream of fewer than four bytes leaves zeros at the end of the array, which cannot match.
  if (zell::load_big_endian<uint32_t>(magic.data()) != kIdxImages)
    throw std::runtime_error("Unrecognized magic number");
  const uint32_t count = read_count(stream);
  const uint32_t rows = read_count(stream);
  const uint32_t columns = read_count(stream);
  check_length(count, rows, columns, bytes_behind_header(stream));
  if (!stream) throw std::runtime_error("Error reading input stream");

  constexpr uint32_t kLargestSide = std::numeric_limits<int>::max() / 2;  // two images are stacked
  if (rows > kLargestSide || columns > kLargestSide) throw std::runtime_error("Invalid header in file");
  IdxImages images{count, static_cast<int>(rows), static_cast<int>(columns), nullptr};
  // Cannot overflow, since check_length has multiplied the same three factors.
  const size_t size = count * images.image_size();
  images.pixels = std::make_unique_for_overwrite<uint8_t[]>(size);
  read_pixels(stream, {images.pixels.get(), size});
  return images;
}

}  // namespace kr
