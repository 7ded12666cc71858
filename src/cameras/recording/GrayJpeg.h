// Grayscale JPEG images as .bin2 recordings hold them.
#pragma once

// clang-format off
#include <cstdio>  // jpeglib.h needs it first
#include <jpeglib.h>
// clang-format on

#include <cstdint>
#include <opencv2/core/mat.hpp>
#include <span>
#include <vector>

namespace kr {

// Encodes images of one size, one after another. Keeps its buffers, so that a recording allocates only once.
class GrayJpegEncoder {
 public:
  GrayJpegEncoder(uint32_t width, uint32_t height);
  ~GrayJpegEncoder();
  GrayJpegEncoder(const GrayJpegEncoder&) = delete;
  GrayJpegEncoder& operator=(const GrayJpegEncoder&) = delete;

  // `pixels` are height x width bytes. The result is valid until the next call. Throws std::runtime_error.
  std::span<const uint8_t> encode(std::span<const uint8_t> pixels);

 private:
  struct Destination : jpeg_destination_mgr {
    std::vector<uint8_t> bytes;
  };
  static void start_output(j_compress_ptr jpeg);
  static boolean grow_output(j_compress_ptr jpeg);

  jpeg_compress_struct jpeg_{};
  jpeg_error_mgr errors_{};
  Destination destination_{};
  std::vector<JSAMPROW> rows_;
};

// Decodes images from outside: whatever is damaged, or is no baseline image of one component, throws
// std::runtime_error.
class GrayJpegDecoder {
 public:
  GrayJpegDecoder();
  ~GrayJpegDecoder();
  GrayJpegDecoder(const GrayJpegDecoder&) = delete;
  GrayJpegDecoder& operator=(const GrayJpegDecoder&) = delete;

  // Throws also when the image has another size; it allocates pixels only after that check.
  cv::Mat decode(std::span<const uint8_t> bytes, uint64_t width, uint64_t height);
  // Throws whenever decode would, in half the time and without memory for the pixels.
  void check(std::span<const uint8_t> bytes, uint64_t width, uint64_t height);

 private:
  void read_header(std::span<const uint8_t> bytes, uint64_t width, uint64_t height);

  jpeg_decompress_struct jpeg_{};
  jpeg_error_mgr errors_{};
};

}  // namespace kr
