#include "cameras/recording/GrayJpeg.h"

#include <jerror.h>

#include <stdexcept>
#include <string>

namespace kr {
namespace {

// libjpeg's own handler ends the process.
[[noreturn]] void throw_error(j_common_ptr jpeg) {
  char text[JMSG_LENGTH_MAX];
  jpeg->err->format_message(jpeg, text);
  throw std::runtime_error(std::string("JPEG: ") + text);
}

// Level -1 means damaged data, which libjpeg would fill up with gray; the other levels are chatter.
void throw_warning(j_common_ptr jpeg, int level) {
  if (level < 0) throw_error(jpeg);
}

jpeg_error_mgr* throwing_errors(jpeg_error_mgr& errors) {
  jpeg_std_error(&errors);
  errors.error_exit = throw_error;
  errors.emit_message = throw_warning;
  return &errors;
}

// Every 8x8 block takes two bits at least. Without this check a few bytes could ask for gigabytes of pixels.
bool can_hold(size_t bytes, uint64_t width, uint64_t height) {
  return (width + 7) / 8 * ((height + 7) / 8) <= bytes * 4;
}

}  // namespace

GrayJpegEncoder::GrayJpegEncoder(uint32_t width, uint32_t height) {
  jpeg_.err = throwing_errors(errors_);
  jpeg_create_compress(&jpeg_);
  jpeg_.image_width = width;
  jpeg_.image_height = height;
  jpeg_.input_components = 1;
  jpeg_.in_color_space = JCS_GRAYSCALE;
  jpeg_set_defaults(&jpeg_);
  jpeg_set_quality(&jpeg_, 50, TRUE);

  destination_.bytes.resize(64 * 1024);
  destination_.init_destination = start_output;
  destination_.empty_output_buffer = grow_output;
  destination_.term_destination = [](j_compress_ptr) {};
  jpeg_.dest = &destination_;
}

GrayJpegEncoder::~GrayJpegEncoder() {
  jpeg_destroy_compress(&jpeg_);
}

std::span<const uint8_t> GrayJpegEncoder::encode(std::span<const uint8_t> pixels) {
  rows_.resize(jpeg_.image_height);
  // libjpeg's row pointers are not const, but it only reads from them.
  for (size_t row = 0; row < rows_.size(); ++row)
    rows_[row] = const_cast<JSAMPROW>(pixels.data() + row * jpeg_.image_width);
  jpeg_abort_compress(&jpeg_);  // a former call may have thrown in the middle
  jpeg_start_compress(&jpeg_, TRUE);
  while (jpeg_.next_scanline < jpeg_.image_height)
    jpeg_write_scanlines(&jpeg_, rows_.data() + jpeg_.next_scanline, jpeg_.image_height - jpeg_.next_scanline);
  jpeg_finish_compress(&jpeg_);
  return {destination_.bytes.data(), destination_.bytes.size() - destination_.free_in_buffer};
}

void GrayJpegEncoder::start_output(j_compress_ptr jpeg) {
  auto& output = static_cast<Destination&>(*jpeg->dest);
  output.next_output_byte = output.bytes.data();
  output.free_in_buffer = output.bytes.size();
}

// Called when the buffer is full, whatever free_in_buffer says.
boolean GrayJpegEncoder::grow_output(j_compress_ptr jpeg) {
  auto& output = static_cast<Destination&>(*jpeg->dest);
  const size_t used = output.bytes.size();
  output.bytes.resize(2 * used);
  output.next_output_byte = output.bytes.data() + used;
  output.free_in_buffer = used;
  return TRUE;
}

GrayJpegDecoder::GrayJpegDecoder() {
  jpeg_.err = throwing_errors(errors_);
  jpeg_create_decompress(&jpeg_);
}

GrayJpegDecoder::~GrayJpegDecoder() {
  jpeg_destroy_decompress(&jpeg_);
}

void GrayJpegDecoder::read_header(std::span<const uint8_t> bytes, uint64_t width, uint64_t height) {
  jpeg_abort_decompress(&jpeg_);  // a former call may have thrown in the middle
  jpeg_mem_src(&jpeg_, bytes.data(), bytes.size());
  jpeg_read_header(&jpeg_, TRUE);
  if (jpeg_.image_width != width || jpeg_.image_height != height || jpeg_.num_components != 1)
    throw std::runtime_error("JPEG: the image is not of the recording's size");
  if (jpeg_.progressive_mode || jpeg_.arith_code || !can_hold(bytes.size(), width, height))
    throw std::runtime_error("JPEG: not a baseline image");
  jpeg_.out_color_space = JCS_GRAYSCALE;
}

cv::Mat GrayJpegDecoder::decode(std::span<const uint8_t> bytes, uint64_t width, uint64_t height) {
  read_header(bytes, width, height);
  cv::Mat image(static_cast<int>(height), static_cast<int>(width), CV_8UC1);
  jpeg_start_decompress(&jpeg_);
  while (jpeg_.output_scanline < jpeg_.output_height) {
    JSAMPROW row = image.ptr(static_cast<int>(jpeg_.output_scanline));
    jpeg_read_scanlines(&jpeg_, &row, 1);
  }
  jpeg_finish_decompress(&jpeg_);
  return image;
}

// A picture of an eighth of the size takes all of the data, but hardly any work on pixels.
void GrayJpegDecoder::check(std::span<const uint8_t> bytes, uint64_t width, uint64_t height) {
  read_header(bytes, width, height);
  jpeg_.scale_num = 1;
  jpeg_.scale_denom = 8;
  jpeg_start_decompress(&jpeg_);
  std::vector<uint8_t> pixels(jpeg_.output_width);
  JSAMPROW row = pixels.data();
  while (jpeg_.output_scanline < jpeg_.output_height) jpeg_read_scanlines(&jpeg_, &row, 1);
  jpeg_finish_decompress(&jpeg_);
}

}  // namespace kr
