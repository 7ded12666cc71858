// The JSON and the binary form of KbRad4.
#include <fmt/format.h>

#include <cstring>
#include <stdexcept>
#include <type_traits>

#include "calibration/KbRad4.h"

using zell::JsonValue;
using zell::Matrix4f;

namespace kr {
namespace {

// The binary form copies Camera records as raw bytes in both directions, so the struct must stay
// 23 packed floats, 92 bytes in all. Adding, removing or reordering a field changes the blob, even
// where this assertion is adjusted to match.
static_assert(sizeof(KbRad4::Camera) == 23 * sizeof(float) && std::is_trivially_copyable_v<KbRad4::Camera>);

// The lenient side of the form: whatever is missing on the way to a number makes the number 0.
const JsonValue* Member(const JsonValue* json, const char* key) {
  // Handing null on lets lookups be chained through several levels, as ReadCamera does for
  // intrinsics, distortion and radial, without a test at each step.
  return json ? json->Find(key) : nullptr;
}

float read_float(const JsonValue* hash, const char* key) {
  const JsonValue* member = Member(hash, key);
  return member ? member->AsFloat() : 0;
}

// The strict counterpart of Member: a camera entry or a transform of the wrong type throws here
// instead of turning silently into zeros.
void RequireHash(const JsonValue& json) {
  if (!json.IsHash()) throw std::runtime_error("Value is not a hash");
}

constexpr const char* rotation_keys[3][3] = {{"r11", "r12", "r13"}, {"r21", "r22", "r23"}, {"r31", "r32", "r33"}};
constexpr const char* translation_keys[3] = {"tx", "ty", "tz"};

// Overwrites the upper three rows completely, so a missing rotation reads as nine zeros, not as
// the identity. Only the bottom row 0 0 0 1 comes from the initial matrix.
Matrix4f ReadPose(const JsonValue* json) {
  const JsonValue* rotation = Member(json, "rotation");
  const JsonValue* translation = Member(json, "translation");
  Matrix4f pose = Matrix4f::Identity();
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) pose(row, column) = read_float(rotation, rotation_keys[row][column]);
    pose(row, 3) = read_float(translation, translation_keys[row]);
  }
  return pose;
}

JsonValue WritePose(const Matrix4f& pose) {
  JsonValue::Hash rotation, translation;
  for (int row = 0; row < 3; ++row) {
    for (int column = 0; column < 3; ++column) rotation[rotation_keys[row][column]] = double{pose(row, column)};
    translation[translation_keys[row]] = double{pose(row, 3)};
  }
  return JsonValue::Hash{{"rotation", std::move(rotation)}, {"translation", std::move(translation)}};
}

// The JSON form carries no image size, so the caller supplies one, and each camera of the rig gets
// the same. Only the entry itself has to be a hash; gaps further down become zeros.
KbRad4::Camera ReadCamera(const JsonValue& json, float width, float height) {
  RequireHash(json);
  const JsonValue* calibration = json.Find("calibration");
  const JsonValue* intrinsics = Member(calibration, "intrinsics");
  const JsonValue* affine = Member(intrinsics, "affine");
  const JsonValue* radial = Member(Member(intrinsics, "distortion"), "radial");
  KbRad4::Camera camera;
  camera.fx = read_float(affine, "fx");
  camera.fy = read_float(affine, "fy");
  camera.cx = read_float(affine, "cx");
  camera.cy = read_float(affine, "cy");
  camera.skew = read_float(affine, "skew");
  camera.k1 = read_float(radial, "k1");
  camera.k2 = read_float(radial, "k2");
  camera.k3 = read_float(radial, "k3");
  camera.k4 = read_float(radial, "k4");
  camera.set_pose(ReadPose(Member(calibration, "extrinsics")));
  camera.width = width;
  camera.height = height;
  return camera;
}

// Has to use the same nesting and keys as ReadCamera, because a misspelt key would come back as 0
// without an error. The name is written for other readers; ReadCamera does not look at it. Width
// and height are left out.
JsonValue WriteCamera(const KbRad4::Camera& camera) {
  const JsonValue affine = JsonValue::Hash{{"fx", double{camera.fx}},
                                           {"fy", double{camera.fy}},
                                           {"cx", double{camera.cx}},
                                           {"cy", double{camera.cy}},
                                           {"skew", double{camera.skew}}};
  const JsonValue radial = JsonValue::Hash{
      {"k1", double{camera.k1}}, {"k2", double{camera.k2}}, {"k3", double{camera.k3}}, {"k4", double{camera.k4}}};
  const JsonValue distortion = JsonValue::Hash{{"radial", radial}};
  const JsonValue calibration =
      JsonValue::Hash{{"name", "KR_kb_rad4"},
                      {"intrinsics", JsonValue::Hash{{"affine", affine}, {"distortion", distortion}}},
                      {"extrinsics", WritePose(camera.pose())}};
  return JsonValue::Hash{{"calibration", calibration}};
}

// The blob is a 64-bit count followed by the records, so a pair takes 8 + 2 * 92 = 192 bytes.
// Count and floats are in the byte order of the host.
std::vector<KbRad4::Camera> ReadRecords(std::span<const uint8_t> binary) {
  uint64_t count = 0;
  if (binary.size() < sizeof(count)) throw std::runtime_error("Bad size in KbRad4 deserialisation");
  // Copied rather than read through a cast pointer, since the span promises no alignment for a
  // 64-bit value.
  std::memcpy(&count, binary.data(), sizeof(count));
  if (count == 0) throw std::runtime_error("Bad size in KbRad4 deserialisation, zero sized calibration not allowed");

  constexpr size_t record_size = sizeof(KbRad4::Camera);
  const std::span<const uint8_t> records = binary.subspan(sizeof(count));
  // Compared as a quotient: a product would wrap for a huge count.
  if (records.size() % record_size != 0 || records.size() / record_size != count)
    throw std::runtime_error(fmt::format("Bad size in KbRad4 deserialisation, expected {} bytes got {}",
                                         record_size * count, records.size()));
  // Allocated only after the count has been matched with the bytes present, so a false count
  // cannot ask for more memory than the blob justifies.
  std::vector<KbRad4::Camera> cameras(count);
  std::memcpy(cameras.data(), records.data(), records.size());
  return cameras;
}

}  // namespace

// A missing "cameras" member throws a bare std::exception, while an empty array is accepted and
// gives a rig without cameras, unlike the binary form, which refuses a count of zero.
KbRad4::KbRad4(const JsonValue& json, float width, float height) {
  const JsonValue* cameras = json.Find("cameras");
  if (!cameras) throw std::exception();
  for (const JsonValue& camera : cameras->GetArray()) cameras_.push_back(ReadCamera(camera, width, height));

  const JsonValue* transform = json.Find("zell_legacy_transform");
  // A transform that converts to false counts as absent and leaves legacy_transform_ empty; one
  // that converts to true must be a hash.
  if (transform && transform->AsBool()) {
    RequireHash(*transform);
    legacy_transform_ = ReadPose(transform);
  }
  // Derived data comes last because update_extrinsic_matrices computes its matrices from the
  // finished cameras_.
  update_extrinsic_matrices();
  update_stereographic_maps();
}

// Delegates to the constructor from records without passing a transform, as the blob has no place
// for one. A rig sent through the binary form therefore loses its legacy_transform_.
KbRad4::KbRad4(std::span<const uint8_t> binary) : KbRad4(ReadRecords(binary)) {}

JsonValue KbRad4::to_json() const {
  JsonValue::Array cameras;
  for (const Camera& camera : cameras_) cameras.push_back(WriteCamera(camera));
  JsonValue::Hash json{{"cameras", std::move(cameras)}};
  // Written only when present, so that reading the JSON back keeps "no transform" distinct from an
  // identity transform.
  if (legacy_transform_) json["zell_legacy_transform"] = WritePose(*legacy_transform_);
  return json;
}

zell::CalibrationBinary KbRad4::to_binary() const {
  const uint64_t count = cameras_.size();
  // The whole rig travels in the blob, so left and right stay empty.
  zell::CalibrationBinary binary{.type_id = type_id(), .has_blob = true, .blob = {}, .left = {}, .right = {}};
  const auto* count_bytes = reinterpret_cast<const uint8_t*>(&count);
  const auto* records = reinterpret_cast<const uint8_t*>(cameras_.data());
  binary.blob.assign(count_bytes, count_bytes + sizeof(count));
  // Relies on the vector's contiguous storage and on the size asserted at the top; ReadRecords
  // undoes exactly this layout.
  binary.blob.insert(binary.blob.end(), records, records + count * sizeof(Camera));
  return binary;
}

}  // namespace kr
