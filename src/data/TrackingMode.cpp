/*
 * Converts tracking modes to and from text, singly and as bit masks. Parsing ignores letter case,
 * so the capitalised names from to_string() can be read back. A new mode needs a free bit and an
 * entry in the parser, in to_string() and in the list of modes.
 */
#include "data/TrackingMode.h"

#include <stdexcept>
#include <utility>

#include "foundation/json/LowerCase.h"

namespace zell {

namespace {

// Sets the order of the names that to_strings() returns, whatever order a set was built in.
constexpr TrackingMode modes[] = {TrackingMode::Hmd, TrackingMode::Desktop, TrackingMode::Screentop};

}  // namespace

std::optional<TrackingMode> TrackingModeFromString(std::string name) {
  name = lower_case(std::move(name));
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
    // "hmd" and "screentop" give 1 | 4 = 5; a repeated name changes nothing, and an empty list
    // leaves the mask 0.
    mask_ |= static_cast<int32_t>(*mode);
  }
}

std::vector<std::string> to_strings(TrackingModeSet set) {
  std::vector<std::string> names;
  // Bits that belong to no listed mode are passed over, and an empty set gives an empty list.
  for (const TrackingMode mode : modes)
    if (set.Intersects(mode)) names.push_back(to_string(mode));
  return names;
}

}  // namespace zell
