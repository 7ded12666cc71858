#include "cameras/recording/Bin2Recording.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <exception>
#include <stdexcept>
#include <thread>

#include "cameras/recording/CborMetaMap.h"
#include "cameras/recording/GrayJpeg.h"
#include "cameras/recording/Mp4Reader.h"
#include "foundation/system/ExitRequest.h"
#include "foundation/threads/Mutex.h"

namespace kr {
namespace {

Bin2Recording::FrameMetadata read_metadata(const CborMetaMap& map) {
  Bin2Recording::FrameMetadata frame;
  frame.exposure = map.at("exposure").as_uint64();
  frame.pulse_width = map.at("pulse_width").as_uint64();
  frame.timestamp = map.at("timestamp").as_uint64();
  frame.frame_number = map.at("frame_number").as_uint64();
  frame.illuminated = map.at("illuminated").as_bool();
  frame.gain = map.at("gain").as_uint32();
  if (const MetaField* pose = map.find("head_pose")) frame.head_pose = pose->as_matrix();
  if (const MetaField* extrinsics = map.find("extrinsics")) frame.extrinsics = extrinsics->as_matrices();
  return frame;
}

}  // namespace

void Bin2Recording::parse(const std::string& path) {
  const Mp4Reader file(path);
  Mp4Track image_track = file.find_track("VIDE");
  Mp4Track header_track = file.find_track("HDR");
  Mp4Track metadata_track = file.find_track("FRM");

  std::vector<uint8_t> sample;
  if (!header_track.read_next(sample)) throw std::runtime_error("Failed to read metadata header sample");
  read_header(CborMetaMap(sample));

  images_.reserve(file.size());  // memory that stays unused costs nothing

  // The first damage in the file is told: an image may be damaged in front of the place where reading broke off.
  std::exception_ptr damage;
  try {
    read_frames(metadata_track, image_track);
  } catch (const std::exception&) {
    damage = std::current_exception();
  }
  check_images();
  if (damage) std::rethrow_exception(damage);
}

// The announced number of frames is only believed frame by frame.
void Bin2Recording::read_frames(Mp4Track& metadata_track, Mp4Track& image_track) {
  std::vector<uint8_t> sample;
  for (uint64_t frame = 1; frame <= num_frames; ++frame) {
    zell::give_up_on_exit();
    if (!metadata_track.read_next(sample))
      throw std::runtime_error(fmt::format("Failed to read metadata for frame: {}", frame));
    frames.push_back(read_metadata(CborMetaMap(sample)));
    if (!image_track.read_next(sample))
      throw std::runtime_error(fmt::format("Failed to read image for frame: {}", frame));
    images_.insert(images_.end(), sample.begin(), sample.end());
    image_ends_.push_back(images_.size());
  }
}

// Throws for the first damaged image. All processors help, since somebody waits for the recording to play.
void Bin2Recording::check_images() const {
  std::atomic<size_t> next = 0;
  zell::Mutex mutex;  // guards the two below
  size_t first_damaged = image_ends_.size();
  std::exception_ptr damage;

  const auto check_some = [&] {
    size_t image = 0;
    try {
      // A new decoder each time, as for playing: an old one still has tables that this image may lack.
      while ((image = next++) < image_ends_.size()) {
        zell::give_up_on_exit();
        GrayJpegDecoder().check(jpeg(image), frame_width, image_height());
      }
    } catch (const std::exception&) {
      next = image_ends_.size();  // the images before this one are all in work already
      const zell::MutexLock lock(mutex);
      if (image >= first_damaged) return;
      first_damaged = image;
      damage = std::current_exception();
    }
  };
  {
    constexpr size_t kImagesWorthAThread = 32;
    const size_t threads =
        std::min<size_t>(std::thread::hardware_concurrency(), image_ends_.size() / kImagesWorthAThread);
    std::vector<std::jthread> helpers;
    while (helpers.size() + 1 < threads) helpers.emplace_back(check_some);
    check_some();
  }
  if (damage) std::rethrow_exception(damage);
}

std::span<const uint8_t> Bin2Recording::jpeg(size_t frame) const {
  const size_t begin = frame == 0 ? 0 : image_ends_.at(frame - 1);
  return std::span(images_).subspan(begin, image_ends_.at(frame) - begin);
}

cv::Mat Bin2Recording::decode_image(size_t frame) const {
  return GrayJpegDecoder().decode(jpeg(frame), frame_width, image_height());
}

void Bin2Recording::read_header(const CborMetaMap& header) {
  num_frames = header.at("num_frames").as_uint64();
  num_cameras = static_cast<uint8_t>(header.at("num_cameras").as_uint32());
  frame_width = header.at("frame_width").as_uint32();
  frame_height = header.at("frame_height").as_uint32();
  visible_light_filtering = header.at("visible_light_filtering").as_bool();
  calibration = header.at("calibration").as_string();
}

}  // namespace kr
