#include "cameras/recording/Bin2Recording.h"

#include <fmt/format.h>

#include <stdexcept>

#include "cameras/recording/CborMetaMap.h"
#include "cameras/recording/GrayJpeg.h"
#include "cameras/recording/Mp4Reader.h"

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

  // The announced number of frames is only believed frame by frame.
  GrayJpegDecoder decoder;
  for (uint64_t frame = 1; frame <= num_frames; ++frame) {
    if (!metadata_track.read_next(sample))
      throw std::runtime_error(fmt::format("Failed to read metadata for frame: {}", frame));
    frames.push_back(read_metadata(CborMetaMap(sample)));
    if (!image_track.read_next(sample))
      throw std::runtime_error(fmt::format("Failed to read image for frame: {}", frame));
    images.push_back(decoder.decode(sample, frame_width, uint64_t{num_cameras} * frame_height));
  }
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
