#include "cameras/capture/fake/FakeDeviceDescription.h"

namespace zell {

FakeDeviceDescription MakeDefaultFakeDevice() {
  FakeDeviceDescription description;
  description.video = "test_assets/desktop-no-hand-one-hand-two-hand.bin.zst";
  description.calibration = "test_assets/desktop-flat-calib-file.txt";
  description.characteristics = CaptureDeviceCharacteristics::GetDefault(1);
  return description;
}

}  // namespace zell
