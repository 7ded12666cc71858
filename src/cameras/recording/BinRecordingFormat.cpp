/*
 * Writes raw pixels behind a 16-byte header whose image count is known only at the end. The
 * constructor reserves the header's place and stores the calibration in a second file,
 * append_frame adds pixels at the end, and complete writes the real header over the reserved bytes
 * before it closes the file.
 */
#include "cameras/recording/BinRecordingFormat.h"

#include <fmt/format.h>

#include <array>
#include <stdexcept>
#include <system_error>
#include <vector>

#include "cameras/recording/IdxImages.h"
#include "foundation/streams/BigEndian.h"

namespace kr {
namespace {

// The try block around the whole function turns a system error into a message that names the path.
OutputFile open_recording(const std::string& path) try { return OutputFile(path); } catch (const std::system_error&) {
  throw std::runtime_error(fmt::format("Cannot write frame to: {}", path));
}

void write_calibration(const std::string& path, const std::string& calibration) try {
  OutputFile file(path);
  file.append({reinterpret_cast<const uint8_t*>(calibration.data()), calibration.size()});
  file.close();
} catch (const std::system_error&) {
  throw std::runtime_error(fmt::format("Cannot write calibration to: \"{}\"", path));
}

}  // namespace

BinRecordingFormat::BinRecordingFormat(const std::string& path, const std::string& calibration_path,
                                       const RecordingHeader& header)
    : RecordingFormat(path, header), file_(open_recording(path)) {
  // Pixels must start behind these bytes, because complete overwrites the file from offset 0.
  file_.append(std::array<uint8_t, 16>{});
  if (header.calibration.empty()) throw std::runtime_error("Calibration not received");
  write_calibration(calibration_path, header.calibration);
}

void BinRecordingFormat::append_frame(const RecordingFrame& frame) {
  file_.append(frame.pixels);
}

uint64_t BinRecordingFormat::complete(uint64_t frames) {
  std::vector<uint8_t> words;
  zell::append_big_endian(words, kIdxImages);
  // Counts single camera images, not frames: 100 frames of 2 cameras give 200.
  zell::append_big_endian(words, static_cast<uint32_t>(frames * static_cast<uint64_t>(header().num_cameras)));
  zell::append_big_endian(words, static_cast<uint32_t>(header().frame_height));
  zell::append_big_endian(words, static_cast<uint32_t>(header().frame_width));
  file_.overwrite(0, words);
  file_.close();
  return frames;
}

}  // namespace kr
