#include "foundation/config/ResourceFile.h"

#include <zstd.h>

#include <fstream>
#include <sstream>
#include <stdexcept>
#include <string>
#include <vector>

#include "foundation/streams/CompressionStream.h"
#include "foundation/streams/StreamAdapters.h"
#include "foundation/system/ExitRequest.h"
#include "foundation/system/SystemInfo.h"

namespace zell {
namespace {

// What comes out of a compressed file: a few bytes can stand for gigabytes.
class DecodedText {
 public:
  explicit DecodedText(uint64_t largest) : largest_(largest) {}

  void append(const char* bytes, size_t count) {
    give_up_on_exit();
    if (count > largest_ - text.size())
      throw std::runtime_error("The file needs too much memory once it is decompressed");
    text.append(bytes, count);
  }

  std::string text;

 private:
  const uint64_t largest_;
};

// Growing step by step would copy everything again and again. Room that a damaged header asks for in vain is never
// touched, so it costs no memory.
void reserve_for_frame(const ZSTD_inBuffer& input, std::string& text) {
  constexpr uint64_t largest = 1 << 30;
  const uint64_t size = ZSTD_getFrameContentSize(input.src, input.size);
  if (size <= largest) text.reserve(size);
}

// Decodes all frames of the file; false when it is damaged, empty or ends too early.
bool decode_zstd(std::istream& file, DecodedText& decoded) {
  const std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> context(ZSTD_createDCtx(), ZSTD_freeDCtx);
  std::vector<char> input_buffer(ZSTD_DStreamInSize());
  std::vector<char> output_buffer(ZSTD_DStreamOutSize());
  size_t missing = 1;  // what the decoder still expects of the frame; 0 behind its end
  while (file.read(input_buffer.data(), static_cast<std::streamsize>(input_buffer.size())), file.gcount() > 0) {
    ZSTD_inBuffer input{input_buffer.data(), static_cast<size_t>(file.gcount()), 0};
    if (decoded.text.empty()) reserve_for_frame(input, decoded.text);
    bool output_waits = false;
    while (input.pos < input.size || output_waits) {
      ZSTD_outBuffer output{output_buffer.data(), output_buffer.size(), 0};
      missing = ZSTD_decompressStream(context.get(), &output, &input);
      if (ZSTD_isError(missing)) return false;
      decoded.append(output_buffer.data(), output.pos);
      output_waits = missing != 0 && output.pos == output.size;
    }
  }
  return missing == 0 && !file.bad();
}

void decode_bzip2(std::istream& file, DecodedText& decoded) {
  DecompressionStream<BZip2> stream(std::make_unique<InputStreamAdapter>(file));
  std::vector<char> buffer(1 << 20);
  while (!stream.is_eof()) {
    const int64_t count = stream.read(buffer.data(), buffer.size());
    if (count < 0) throw std::runtime_error("Failed to read chunk from the decompressor.");
    decoded.append(buffer.data(), static_cast<size_t>(count));
  }
}

}  // namespace

std::shared_ptr<std::istream> LoadFileToStream(const std::filesystem::path& path,
                                               std::optional<uint64_t> largest_decoded) {
  const auto fail = [&path] { throw std::runtime_error("Failed to load file: " + path.string()); };
  // Opening a pipe would wait for its writer, and a directory opens like a file.
  std::error_code error;
  if (!std::filesystem::is_regular_file(path, error)) fail();
  auto file = std::make_shared<std::fstream>(path, std::ios::in | std::ios::binary);
  if (!file->good()) fail();

  const std::filesystem::path extension = path.extension();
  if (extension != ".zst" && extension != ".bz2") return file;
  DecodedText decoded(largest_decoded ? *largest_decoded : GetAvailableMemory() / 2);
  if (extension == ".bz2")
    decode_bzip2(*file, decoded);
  else if (!decode_zstd(*file, decoded))
    fail();
  return std::make_shared<std::istringstream>(std::move(decoded.text));
}

}  // namespace zell
