// Plays a .bin2 recording.
#pragma once

#include <optional>
#include <string>

#include "cameras/recording/IVideoCapture.h"

namespace zell::fake {

class Bin2Capture : public IVideoCapture {
 public:
  // `location` is a directory kind of the resource manager. Without a playback rate the recorded one is used. Throws
  // when the recording cannot be read.
  Bin2Capture(const std::string& recording, bool looping, int32_t location, std::optional<double> playback_fps);
};

}  // namespace zell::fake
