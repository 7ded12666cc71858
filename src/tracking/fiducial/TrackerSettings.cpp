/*
 * Turns the settings file into a TrackerSettings value. The file is parsed as a whole, the
 * "fiducial_tracker" object is looked up in it, and each key found there overwrites the default
 * that the struct already holds. A file that can't be opened, a missing object or a missing "size"
 * ends in a std::runtime_error. "full_res_fiducials" is the exception among the keys: it is read
 * from the top level of the file.
 */
#include "tracking/fiducial/TrackerSettings.h"

#include <algorithm>
#include <stdexcept>
#include <string_view>

#include "foundation/json/JsonValue.h"
#include "foundation/log/Logger.h"
#include "foundation/paths/Directories.h"

namespace kr::fiducial {
namespace {

using zell::JsonValue;

// Leaves the value alone when there is no such member.
template <typename Value>
void read(const JsonValue& settings, std::string_view key, Value& value, Value (JsonValue::*convert)() const) {
  // Value is deduced from both the target and the conversion, so the field's type has to match the
  // conversion's return type exactly.
  if (const JsonValue* member = settings.Find(key)) value = (member->*convert)();
}

void read_fraction(const JsonValue& settings, std::string_view key, float& value) {
  read(settings, key, value, &JsonValue::AsFloat);
  // Clamps after reading, so 1.5 in the file becomes 1 and -0.2 becomes 0.
  value = std::clamp(value, 0.0f, 1.0f);
}

void read_size_overrides(const JsonValue& settings, std::unordered_map<uint32_t, float>& sizes) {
  const JsonValue* overrides = settings.Find("tag_size_overrides");
  if (!overrides) return;
  for (const JsonValue& element : overrides->GetArray()) {
    const JsonValue::Array& pair = element.GetArray();
    // An entry that is not a pair of id and size is skipped, and the rest still count.
    if (pair.size() != 2) continue;
    const uint32_t id = pair[0].AsUInt32();
    const float size = pair[1].AsFloat();
    ZELL_LOG(console, info, "Overriding Size for Tag ID {} : {}", id, size);
    // A later entry for the same id wins: [7, 0.1] and then [7, 0.2] leave 0.2.
    sizes[id] = size;
  }
}

JsonValue read_settings_file() {
  std::ifstream file = zell::OpenHandTrackerConfig();
  if (!file.good()) throw std::runtime_error("Fiducial tracker constructor: No config file");
  JsonValue content;
  JsonValue::Read(file, content);
  return content;
}

}  // namespace

TrackerSettings ReadTrackerSettings() {
  const JsonValue file = read_settings_file();
  // Points into file, which has to stay alive until the last read.
  const JsonValue* own = file.Find("fiducial_tracker");
  if (!own) throw std::runtime_error("Fiducial tracker constructor: No config data");
  if (!own->Find("size")) throw std::runtime_error("Fiducial tracker constructor: Tag size must be specified");

  TrackerSettings settings;
  read(*own, "family", settings.family, &JsonValue::AsString);
  read(*own, "frequency", settings.frequency, &JsonValue::AsInt32);
  read(*own, "size", settings.size, &JsonValue::AsDouble);
  read(*own, "decimate", settings.decimate, &JsonValue::AsFloat);
  read(*own, "sigma", settings.sigma, &JsonValue::AsFloat);
  read(*own, "sharpening", settings.sharpening, &JsonValue::AsDouble);
  read(*own, "threads", settings.threads, &JsonValue::AsInt32);
  read(*own, "roi_optimisation", settings.roi_optimisation, &JsonValue::AsBool);
  read_fraction(*own, "roi_scale", settings.roi_scale);
  read(*own, "default_roi_enabled", settings.default_roi_enabled, &JsonValue::AsBool);
  read_fraction(*own, "default_roi_scale", settings.default_roi_scale);
  read_fraction(*own, "error_filtering_depth", settings.error_filtering_depth);
  read_size_overrides(*own, settings.tag_size_overrides);
  read(file, "full_res_fiducials", settings.full_res_fiducials, &JsonValue::AsBool);
  return settings;
}

}  // namespace kr::fiducial
