/*
 * Supplies the capture settings of a camera, either from a built-in set chosen by number or from a
 * JSON resource. Both ways start from a default-constructed object, so whatever they leave unset
 * keeps the defaults of the type. SetFps can then replace the frame rate and mark it as
 * overridden.
 */
#include "cameras/capture/characteristics/CaptureDeviceCharacteristics.h"

#include "data/ProductIds.h"
#include "foundation/config/ResourceManager.h"
#include "foundation/json/JsonValue.h"
#include "foundation/log/Logger.h"

namespace {

CaptureDeviceCharacteristics stereo_camera(uint32_t width, uint32_t height, double fps, uint32_t vendor_id,
                                           uint32_t product_id) {
  CaptureDeviceCharacteristics result;
  result.captureBackend = "uvc";
  result.centeringImage = true;
  result.frameWidth = width;
  result.frameHeight = height;
  result.imageCount = 2;
  result.fps = fps;
  result.vendor_id = vendor_id;
  result.product_id = product_id;
  return result;
}

}  // namespace

// An unknown kind is no error and yields the plain defaults. Kind 0 is the one stereo set that
// turns image centring off again.
CaptureDeviceCharacteristics CaptureDeviceCharacteristics::GetDefault(int32_t kind) {
  switch (kind) {
    case 0: {
      auto result = stereo_camera(1280, 240, 115, zell::kFirstModelVendorId, zell::kQtcProductId);
      result.centeringImage = false;
      return result;
    }
    case 1:
      return stereo_camera(768, 384, 90, zell::kMakerVendorId, zell::kVro350ProductId);
    case 2:
      return stereo_camera(1024, 512, 120, zell::kMakerVendorId, zell::kQuintarController2ProductId);
    case 3:
      return stereo_camera(1280, 480, 60, zell::kMakerVendorId, zell::kBorrakRig2ProductId);
    case 4:
      return stereo_camera(1024, 512, 120, zell::kPartnerVendorId, zell::kKVistaProductId);
    default:
      return {};
  }
}

CaptureDeviceCharacteristics CaptureDeviceCharacteristics::CreateFromFile(const std::string& path,
                                                                          zell::ResourceLocation location) {
  CaptureDeviceCharacteristics result;
  const auto* resources = zell::GetResourceManager();
  // A missing resource only logs a warning, so the caller can't tell from the result that defaults
  // were used.
  if (!resources->Exists(path, location)) {
    ZELL_LOG(console, warning, "Using default device characteristics");
    return result;
  }
  zell::JsonValue json;
  zell::JsonValue::Read(*resources->Load(path, location), json);
  result.captureBackend = json["captureBackend"].AsString();
  result.centeringImage = json["centeringImage"].AsBool();
  result.frameWidth = json["frameWidth"].AsUInt32();
  result.frameHeight = json["frameHeight"].AsUInt32();
  result.transpose = json["transpose"].AsBool();
  // `isStereo` wins over `imageCount` when both are present: true means 2 images and false means
  // 1.
  if (const auto* is_stereo = json.Find("isStereo"))
    result.imageCount = is_stereo->AsBool() ? 2 : 1;
  else
    result.imageCount = json["imageCount"].AsUInt32();
  result.fps = json["fps"].AsDouble();
  result.vendor_id = json["vendor_id"].AsUInt32();
  result.product_id = json["product_id"].AsUInt32();
  return result;
}

CaptureDeviceCharacteristics& CaptureDeviceCharacteristics::SetFps(double rate) {
  // Zero, negative and NaN rates fail this test and leave both the rate and the override mark
  // untouched.
  if (rate > 0) {
    fps = rate;
    fpsOverride = true;
  }
  return *this;
}
