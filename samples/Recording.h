// The sample recording: what a stereo camera would see of the hands on their curves.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace samples {

constexpr int image_side = 384;  // of one camera's image, in pixels

// The files that the default fake camera plays.
std::vector<uint8_t> recording();
std::string calibration_text();
// The same camera, but here it also knows its lenses and where they are.
std::string calibration_json();

}  // namespace samples
