// Changing a settings file that others change too.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>

#include "foundation/json/JsonValue.h"

namespace zell {

// What to do about a file that holds something else than a JSON object: hand-edited settings should not be lost.
enum class DamagedSettings {
  KeepCopy,  // copy it to the same name plus ".bad" and go on without settings
  Refuse,    // throw std::runtime_error
};

// Settings files are indented, for the people who edit them.
constexpr JsonFormat settings_format{true, true};

// Reads the file as the base of a change; the caller holds its lock (LockFile). Nothing when the file is missing, empty
// or damaged. A file that exists but cannot be read throws std::runtime_error "failed to open: " and the path.
std::optional<JsonValue::Hash> ReadSettingsForChange(const std::filesystem::path& path,
                                                     DamagedSettings damaged = DamagedSettings::KeepCopy);

// Reads the file anew, lets `change` edit the members and replaces the file when it returns true; all under the file's
// lock, so that no other change is lost. `change` must not use a Config: a store locks itself before the file. Returns
// whether the file held settings before. Throws what ReadSettingsForChange and WriteTextFile throw; the file is then as
// it was.
bool ChangeSettingsFile(const std::filesystem::path& path, const std::function<bool(JsonValue::Hash& settings)>& change,
                        DamagedSettings damaged = DamagedSettings::KeepCopy, JsonFormat format = settings_format);

}  // namespace zell
