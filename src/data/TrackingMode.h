// How a camera looks at the hands. The mode decides which models fit a device.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace zell {

// The values are single bits, so that modes combine into masks.
enum class TrackingMode : int32_t { Hmd = 1, Desktop = 2, Screentop = 4 };

// Reads "hmd", "desktop" and "screentop" in any letter case; anything else is no mode.
std::optional<TrackingMode> TrackingModeFromString(std::string name);

std::string to_string(TrackingMode mode);
std::string to_string(std::optional<TrackingMode> mode);  // "Any" when empty

// The modes that a model archive supports.
class TrackingModeSet {
 public:
  TrackingModeSet() = default;
  TrackingModeSet(TrackingMode mode) : mask_(static_cast<int32_t>(mode)) {}
  explicit TrackingModeSet(const std::vector<std::string>& names);  // throws for a name that is no mode

  bool Intersects(TrackingModeSet other) const { return (mask_ & other.mask_) != 0; }
  int32_t mask() const { return mask_; }

 private:
  int32_t mask_ = 0;
};

std::vector<std::string> to_strings(TrackingModeSet modes);

}  // namespace zell
