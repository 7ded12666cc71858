// Keeps a user's hands at one size: the bone lengths of a hand, and moving joints so that each bone has its length.
#pragma once

#include <optional>
#include <vector>

namespace zell {

// 28 lengths in metres. Bone i joins joints i and i + 1; it is 0 where a finger ends.
using BoneLengths = std::vector<float>;

BoneLengths compute_bone_lengths(const float* joints);

// Moves the joints behind a bone of the wrong length along with the bone's end. Reads and writes 24 joints.
void apply_bone_lengths(float* joints, const BoneLengths& lengths);

// The lengths from "user_bone_lengths.json" in the configuration directory. Empty, with a log line, when the file is
// malformed; without any when there is none. Throws std::runtime_error when it can't be opened.
std::optional<BoneLengths> load_user_bone_lengths();

}  // namespace zell
