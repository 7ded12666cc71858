// The sets of markers that can be looked for.
#pragma once

#include <apriltag/apriltag.h>

#include <functional>
#include <memory>
#include <string>

namespace kr::fiducial {

using TagFamily = std::unique_ptr<apriltag_family, std::function<void(apriltag_family*)>>;

// By a name such as "TagStandard41h12". Throws std::runtime_error for any other.
TagFamily CreateTagFamily(const std::string& name);

// Wrong bits of a marker that the detector may correct. The memory it needs grows steeply with them.
int CorrectableBits(const apriltag_family& family);

}  // namespace kr::fiducial
