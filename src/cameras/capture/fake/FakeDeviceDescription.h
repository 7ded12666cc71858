// What a fake device replays, and how.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "cameras/capture/characteristics/CaptureDeviceCharacteristics.h"
#include "data/TrackingMode.h"
#include "foundation/config/ResourceManager.h"

namespace zell {

struct FakeDeviceDescription {
  std::string video;        // ".bin2" is an MP4 recording, everything else raw images
  std::string calibration;  // of a raw recording
  CaptureDeviceCharacteristics characteristics;
  std::optional<std::string> imu;
  std::optional<std::string> imu_calibration;
  bool load_video = true;
  bool load_imu = false;
  bool looping = true;
  bool fast_playback = true;  // as fast as frames are asked for, not at the recorded pace
  TrackingMode default_tracking_mode = TrackingMode::Desktop;
  ResourceLocation location = ResourceLocation::User;  // where all the paths above start
  bool device_transform_configurable = false;
  std::string serial_override;  // empty: made from the device id
  std::vector<float> temperatures;
};

// The device of the test assets in the user directory. Requests for a fake device start from it, too.
FakeDeviceDescription MakeDefaultFakeDevice();

}  // namespace zell
