/*
 * Measures the bones of a hand, stretches or shrinks a hand to given lengths and reads a user's
 * lengths from JSON. Measuring and reading fill the same layout through one finger table; the
 * stretching needs no table, because a 0 in that layout ends each finger. Nothing is kept between
 * calls.
 */
#include "tracking/evaluator/BoneLengths.h"

#include <Eigen/Core>
#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "foundation/json/JsonValue.h"
#include "foundation/log/Logger.h"
#include "foundation/paths/Directories.h"

namespace zell {

namespace {

constexpr size_t joint_count = 28;

struct Finger {
  const char* key;
  size_t first_bone;
  size_t bones;
};
// Bones 3, 8, 13, 18 and 23 belong to no finger and stay 0. The last bone in use is 22, from joint
// 22 to joint 23, so 24 joints are enough.
constexpr Finger fingers[] = {{"thumb_lengths", 0, 3},
                              {"index_lengths", 4, 4},
                              {"middle_lengths", 9, 4},
                              {"ring_lengths", 14, 4},
                              {"pinky_lengths", 19, 4}};

using Joint = Eigen::Map<Eigen::Vector3f>;
using ConstJoint = Eigen::Map<const Eigen::Vector3f>;

BoneLengths read_bone_lengths(std::istream& stream) {
  JsonValue document;
  JsonValue::Read(stream, document);
  BoneLengths lengths(joint_count);
  for (const Finger& finger : fingers) {
    // Entry 2 of ring_lengths becomes bone 14 + 2 = 16; entries beyond the finger's bones are
    // ignored.
    const JsonValue values = document.Get(finger.key);
    for (size_t bone = 0; bone < finger.bones; ++bone)
      lengths[finger.first_bone + bone] = values.GetArray().at(bone).AsFloat();
  }
  return lengths;
}

}  // namespace

BoneLengths compute_bone_lengths(const float* joints) {
  BoneLengths lengths(joint_count);
  for (const Finger& finger : fingers)
    for (size_t bone = finger.first_bone; bone < finger.first_bone + finger.bones; ++bone)
      lengths[bone] = (ConstJoint(joints + 3 * (bone + 1)) - ConstJoint(joints + 3 * bone)).norm();
  return lengths;
}

void apply_bone_lengths(float* joints, const BoneLengths& lengths) {
  for (size_t bone = 0; bone + 1 < lengths.size(); ++bone) {
    if (!(lengths[bone] > 0)) continue;
    const Eigen::Vector3f present = Joint(joints + 3 * (bone + 1)) - Joint(joints + 3 * bone);
    const float length = present.norm();
    // A bone without length has no direction to stretch, and the division below would not give a
    // finite number.
    if (length == 0) continue;
    const Eigen::Vector3f correction = present * (lengths[bone] / length) - present;
    size_t joint = bone + 1;
    Joint(joints + 3 * joint) += correction;
    // The rest of the finger shifts by the same vector, so its bones keep their lengths until
    // their own turn. After bone 4 moves joint 5, joints 6, 7 and 8 follow, and the 0 of bone 8
    // stops the loop before joint 9.
    for (; joint + 1 < joint_count && lengths[joint] > 0; ++joint) Joint(joints + 3 * (joint + 1)) += correction;
  }
}

std::optional<BoneLengths> load_user_bone_lengths() {
  const auto path = GetConfigDirectoryPath() / "user_bone_lengths.json";
  std::error_code ignored;
  if (!std::filesystem::exists(path, ignored)) return std::nullopt;
  ZELL_LOG(console, info, "Applying user bone-lengths from file user_bone_lengths.json");
  std::ifstream file(path);
  if (!file) {
    ZELL_LOG(console, error, "Failed to open user bone lengths file");
    throw std::runtime_error("Failed to open user bone lengths file");
  }
  try {
    return read_bone_lengths(file);
  } catch (const std::exception& error) {
    ZELL_LOG(console, error, "Failed to load user_bone_lengths.json: {}", error.what());
    return std::nullopt;
  }
}

}  // namespace zell
