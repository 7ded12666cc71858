/*
 * Converts camera orientations to text and back. The three names that to_string() gives are among
 * the spellings the parser accepts, so they survive a round trip.
 */
#include "data/CameraOrientation.h"

#include <stdexcept>
#include <string_view>

namespace zell {

std::string to_string(CameraOrientation orientation) {
  switch (orientation) {
    case CameraOrientation::Automatic:
      return "automatic";
    case CameraOrientation::FixedNormal:
      return "fixed-normal";
    case CameraOrientation::FixedInverted:
      return "fixed-inverted";
  }
  // Reached by a number cast to the enum without a name, such as 7, which gives "Unsupported: 7".
  return "Unsupported: " + std::to_string(static_cast<int32_t>(orientation));
}

CameraOrientation CameraOrientationFromString(std::string text) {
  // Removes whitespace inside the text too, so "fixed - normal" is read as "fixed-normal". Letter
  // case still counts.
  std::erase_if(text, [](char c) { return std::string_view(" \t\n\v\f\r").find(c) != std::string_view::npos; });
  if (text == "automatic") return CameraOrientation::Automatic;
  for (const char* normal : {"fixednormal", "fixed-normal", "normal", "default"})
    if (text == normal) return CameraOrientation::FixedNormal;
  for (const char* inverted : {"fixedinverted", "fixed-inverted", "inverted", "reversed"})
    if (text == inverted) return CameraOrientation::FixedInverted;
  throw std::runtime_error("Could not create Camera Orientation from: " + text);
}

}  // namespace zell
