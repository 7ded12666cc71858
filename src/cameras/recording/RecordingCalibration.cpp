/*
 * Picks a calibration model by the marks it finds in the JSON, in a fixed order: a distortion
 * grid, the name at the top, then the first entry of a camera list. The model's constructor reads
 * the same JSON again. When the grid or the camera list model throws, the search goes on or ends
 * with null; an exception from a named model reaches the caller.
 */
#include "cameras/recording/RecordingCalibration.h"

#include <exception>
#include <iostream>
#include <stdexcept>
#include <string_view>

#include "calibration/FisheyeCalibration.h"
#include "calibration/FlatCalibration.h"
#include "calibration/ForwardDistortionGrid.h"
#include "calibration/KbRad4.h"
#include "calibration/ZellCalibration.h"

namespace zell::fake {
namespace {

bool is_text(const JsonValue* value, std::string_view text) {
  return value != nullptr && value->IsString() && value->AsString() == text;
}

// One camera with a grid is enough, but an entry before it that is no object ends the search with
// false.
bool has_distortion_grid(const JsonValue& json) {
  const JsonValue* intrinsics = json.Find("intrinsics");
  if (intrinsics == nullptr || !intrinsics->IsArray()) return false;
  for (const JsonValue& camera : intrinsics->GetArray()) {
    if (!camera.IsHash()) return false;
    if (is_text(camera.Find("distortionModel"), "GRID_INVERSE")) return true;
  }
  return false;
}

bool has_kannala_brandt_cameras(const JsonValue& json) {
  const JsonValue* cameras = json.Find("cameras");
  if (cameras == nullptr || !cameras->IsArray() || cameras->GetArray().empty()) return false;
  // front() needs the test for an empty array above. Later cameras have no say in the choice.
  const JsonValue* calibration = cameras->GetArray().front().Find("calibration");
  return calibration != nullptr && is_text(calibration->Find("name"), "KR_kb_rad4");
}

}  // namespace

std::shared_ptr<const Calibration> LoadCalibrationFromJson(const JsonValue& json, int32_t width, int32_t height) {
  std::cout << "Load Calibration from json:\n " << json.ToString() << std::endl;
  const auto image_width = static_cast<float>(width), image_height = static_cast<float>(height);

  if (has_distortion_grid(json)) {
    try {
      return std::make_shared<kr::ForwardDistortionGrid>(json, image_width, image_height);
    } catch (const std::exception&) {
      // One of the other forms may still fit.
    }
  }

  // JSON whose grid could not be built also comes through here and may still match by its name.
  if (!json.IsHash()) throw std::runtime_error("Value is not a hash");
  const JsonValue* name = json.Find("name");
  if (is_text(name, "fisheye")) return std::make_shared<FisheyeCalibration>(json, width, height);
  if (is_text(name, "zell")) return std::make_shared<ZellCalibration>(json, image_width, image_height);
  if (is_text(name, "flat")) return std::make_shared<FlatCalibration>(json);

  if (has_kannala_brandt_cameras(json)) {
    try {
      return std::make_shared<kr::KbRad4>(json, image_width, image_height);
    } catch (const std::exception&) {
      // As good as an unknown form.
    }
  }
  return nullptr;
}

}  // namespace zell::fake
