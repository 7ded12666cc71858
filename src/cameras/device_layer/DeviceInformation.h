#pragma once

#include "cameras/capture/CaptureDevice.h"

namespace zell {

// The one log line that tells what an opened device is.
void log_device_information(const CaptureDevice& device);

}  // namespace zell
