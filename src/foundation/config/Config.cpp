/*
 * Keeps a settings file as a JSON object in memory and writes changes back. The public methods
 * take mutex_ and leave the work to write() and write_changes(), which expect it to be held.
 * save() writes regardless of changes, commit() only when dirty_ is set, and Set() changes one key
 * and writes at once.
 */
#include "foundation/config/Config.h"

#include <fstream>
#include <utility>

#include "foundation/config/SettingsFile.h"
#include "foundation/log/Logger.h"
#include "foundation/paths/ReplaceFile.h"

namespace zell {

Config::Config(std::filesystem::path path) : path_(std::move(path)) {
  load();
}

void Config::load() {
  const MutexLock lock(mutex_);
  document_ = JsonValue();
  std::ifstream stream(path_);
  if (stream.good()) {
    JsonValue::Read(stream, document_);
    ZELL_LOG(console, debug, "config stream good");
    if (!document_.IsHash()) ZELL_LOG(console, debug, "config hash no good, creating new value hash");
  } else {
    ZELL_LOG(console, debug, "config stream not good, creating new value hash");
  }
  // A missing, unreadable or non-object document becomes an empty object, so that lookups and
  // changes have one to work on.
  if (!document_.IsHash()) document_ = JsonValue::Hash();
  ZELL_LOG(console, debug, "loaded config {}", document_.ToString(settings_format));
}

void Config::save() {
  const MutexLock lock(mutex_);
  write();
}

void Config::write() {
  // Without a path dirty_ stays set, so later calls of Set() keep the values in memory instead of
  // reading again.
  if (path_.empty()) return;
  dirty_ = false;
  const std::string text = document_.ToString(settings_format);
  ZELL_LOG(console, debug, "config {}", text);
  WriteTextFile(path_, text);
}

void Config::commit() {
  const MutexLock lock(mutex_);
  write_changes();
}

void Config::write_changes() {
  if (dirty_) {
    ZELL_LOG(console, debug, "calling save");
    write();
  } else {
    ZELL_LOG(console, debug, "config is not dirty, skipping save");
  }
}

bool Config::IsDirty() const {
  const MutexLock lock(mutex_);
  return dirty_;
}

void Config::Set(const std::string& key, JsonValue value) {
  const MutexLock lock(mutex_);
  // Held from the reading to the writing, so that nobody else who takes this lock can change the
  // file in between.
  const auto file_lock = LockFile(path_);
  // Starts from the file's present content, so that keys written by others since load() aren't
  // overwritten with old values. Unwritten changes in memory take precedence over reading again.
  if (!dirty_) document_ = ReadSettingsForChange(path_).value_or(JsonValue::Hash());
  dirty_ = true;
  document_[key] = std::move(value);
  write_changes();
}

std::optional<JsonValue> Config::Find(std::string_view key) const {
  const MutexLock lock(mutex_);
  const JsonValue* member = document_.Find(key);
  // Returns a copy, because the pointer into document_ is good only while the mutex is held.
  return member != nullptr ? std::optional(*member) : std::nullopt;
}

std::string Config::GetString(std::string_view key, const std::string& default_value) const {
  return Get(key, default_value);
}

}  // namespace zell
