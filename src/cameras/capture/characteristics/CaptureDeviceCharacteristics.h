// What a kind of camera delivers.
#pragma once

#include <cstdint>
#include <string>

namespace zell {
enum class ResourceLocation : uint32_t;
}

// A plain value. Attached cameras are matched against a list of these, and a fake device takes its frame geometry
// and rate from one. The empty record describes no camera.
struct CaptureDeviceCharacteristics {
  std::string captureBackend;
  bool centeringImage = false;
  uint32_t frameWidth = 0;  // pixels of the whole frame as the camera sends it
  uint32_t frameHeight = 0;
  bool transpose = false;
  uint32_t imageCount = 0;  // cameras in one frame
  double fps = 0;
  uint32_t vendor_id = 0;
  uint32_t product_id = 0;
  bool fpsOverride = false;  // fps was asked for with SetFps

  // The built-in kinds: 0 QTC, 1 VRO350, 2 Quintar Controller 2, 3 Borrak Rig 2, 4 kVista. Any other is empty.
  static CaptureDeviceCharacteristics GetDefault(int32_t kind);
  // Reads a JSON file. A missing file gives the empty record; one that holds no JSON object throws
  // "Value is not a hash".
  static CaptureDeviceCharacteristics CreateFromFile(const std::string& path, zell::ResourceLocation location);

  // Ignores a rate that is not above 0.
  CaptureDeviceCharacteristics& SetFps(double rate);
};
