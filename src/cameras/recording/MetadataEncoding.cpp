/*
 * Builds a CBOR map in memory with libcbor and turns it into bytes, once per frame and once for
 * the whole recording. Each new item goes straight into an owner, so that an exception midway
 * leaks nothing. Maps and arrays hold references of their own to what is added, and the local
 * owners can let go afterwards.
 */
#include "cameras/recording/MetadataEncoding.h"

#include <new>
#include <span>
#include <stdexcept>
#include <string>

#include "cameras/recording/CborItem.h"

namespace kr {
namespace {

// Takes over an item that libcbor has just made; it makes none only when memory runs out.
CborItem own(cbor_item_t* item) {
  if (item == nullptr) throw std::bad_alloc();
  return CborItem(item);
}

void add(const CborItem& map, const char* key, CborItem value) {
  const CborItem name = own(cbor_build_string(key));
  // Fails also when a definite map is full, so the size given at its creation must cover each key
  // added.
  if (!cbor_map_add(map.get(), {name.get(), value.get()})) throw std::bad_alloc();
}

CborItem encode_matrix(std::span<const float> values, const char* key) {
  CborItem matrix = own(cbor_new_definite_array(values.size()));
  for (const float value : values) {
    if (!cbor_array_push(matrix.get(), own(cbor_build_float4(value)).get()))
      throw std::runtime_error(std::string("Failed to push ") + key + " value to cbor array");
  }
  return matrix;
}

CborItem encode_extrinsics(std::span<const float> values) {
  CborItem cameras = own(cbor_new_indefinite_array());
  // One inner array of 16 floats for each camera: 32 values give two arrays. Fewer than 16 values
  // at the end are left out.
  for (; values.size() >= 16; values = values.subspan(16)) {
    if (!cbor_array_push(cameras.get(), encode_matrix(values.first(16), "extrinsics").get()))
      throw std::runtime_error("Failed to push single_camera_extrinsics to cbor array");
  }
  return cameras;
}

std::vector<uint8_t> serialize(const CborItem& map) {
  std::vector<uint8_t> bytes(512);
  // cbor_serialize returns 0 when the buffer is too small. A map takes at least one byte, so 0 has
  // no other reading here. A map of 1300 bytes is tried with 512, 1024 and 2048 bytes, then cut to
  // its length.
  size_t length;
  while ((length = cbor_serialize(map.get(), bytes.data(), bytes.size())) == 0) bytes.resize(2 * bytes.size());
  bytes.resize(length);
  return bytes;
}

}  // namespace

// The integers keep the widths of the format, whatever their values.
std::vector<uint8_t> EncodeFrameMetadata(const RecordingFrame& frame) {
  // Room for six fixed entries and two optional ones. A frame without head pose or extrinsics
  // lacks the key altogether.
  const CborItem map = own(cbor_new_definite_map(8));
  if (frame.head_pose) add(map, "head_pose", encode_matrix(*frame.head_pose, "head_pose"));
  if (frame.extrinsics) add(map, "extrinsics", encode_extrinsics(*frame.extrinsics));
  add(map, "illuminated", own(cbor_build_uint8(frame.illuminated)));
  add(map, "exposure", own(cbor_build_uint64(frame.exposure)));
  add(map, "frame_number", own(cbor_build_uint64(frame.frame_number)));
  add(map, "timestamp", own(cbor_build_uint64(frame.timestamp)));
  add(map, "pulse_width", own(cbor_build_uint64(frame.pulse_width)));
  add(map, "gain", own(cbor_build_uint32(frame.gain)));
  return serialize(map);
}

// The frame count comes separately from the header, because it is known only at the end and may
// shrink while the file is completed.
std::vector<uint8_t> EncodeRecordingHeader(const RecordingHeader& header, uint64_t frames) {
  const std::string& calibration = header.calibration;
  const CborItem map = own(cbor_new_definite_map(6));
  add(map, "num_frames", own(cbor_build_uint64(frames)));
  add(map, "num_cameras", own(cbor_build_uint32(static_cast<uint32_t>(header.num_cameras))));
  add(map, "frame_width", own(cbor_build_uint32(static_cast<uint32_t>(header.frame_width))));
  add(map, "frame_height", own(cbor_build_uint32(static_cast<uint32_t>(header.frame_height))));
  add(map, "visible_light_filtering", own(cbor_build_uint8(header.visible_light_filtering ? 1 : 0)));
  // Passed with its length, so a zero byte inside the text does not end it.
  add(map, "calibration", own(cbor_build_stringn(calibration.data(), calibration.size())));
  return serialize(map);
}

}  // namespace kr
