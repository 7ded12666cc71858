// Plays a .bin recording with its calibration file.
#pragma once

#include <string>

#include "cameras/recording/IVideoCapture.h"

struct CaptureDeviceCharacteristics;

namespace zell::fake {

class VideoCapture : public IVideoCapture {
 public:
  // `location` is a directory kind of the resource manager. Without `load_video` the source has a calibration and no
  // frames. Throws when a file cannot be read.
  VideoCapture(const CaptureDeviceCharacteristics& characteristics, const std::string& recording,
               const std::string& calibration, bool looping, bool load_video, int32_t location);
};

}  // namespace zell::fake
