#include "data/TrackingMode.h"

#include <algorithm>
#include <stdexcept>

namespace zell {

namespace {

constexpr TrackingMode modes[] = {TrackingMode::Hmd, TrackingMode::Desktop, TrackingMode::Screentop};

// Whatever the locale, only plain letters change.
char lower_case(char c) {
  return c >= 'A' && c <= 'Z' ? static_cast<char>(c - 'A' + 'a') : c;
}

}  // namespace

std::optional<TrackingMode> TrackingModeFromString(std::string name) {
  std::transform(name.begin(), name.end(), name.begin(), lower_case);
  if (name == "hmd") return TrackingMode::Hmd;
  if (name == "desktop") return TrackingMode::Desktop;
  if (name == "screentop") return TrackingMode::Screentop;
  return std::nullopt;
}

std::string to_string(TrackingMode mode) {
  switch (mode) {
    case TrackingMode::Hmd:
      return "Hmd";
    case TrackingMode::Desktop:
      return "Desktop";
    case TrackingMode::Screentop:
      return "Screentop";
  }
  return "Unsupported: " + std::to_string(static_cast<int32_t>(mode));
}

std::string to_string(std::optional<TrackingMode> mode) {
  return mode ? to_string(*mode) : "Any";
}

TrackingModeSet::TrackingModeSet(const std::vector<std::string>& names) {
  for (const auto& name : names) {
    const auto mode = TrackingModeFromString(name);
    if (!mode) throw std::runtime_error("Could not create a tracking mode set from mode: " + name);
    mask_ |= static_cast<int32_t>(*mode);
  }
}

std::vector<std::string> to_strings(TrackingModeSet set) {
  std::vector<std::string> names;
  for (const TrackingMode mode : modes)
    if (set.Intersects(mode)) names.push_back(to_string(mode));
  return names;
}

}  // namespace zell
