// The settings store of the server.
#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "foundation/json/JsonValue.h"
#include "foundation/threads/Mutex.h"

namespace zell {

// A JSON object in a file, held in memory by its owner. Reads never touch the file; each change takes the file's
// present content as its base, so that several stores and other writers on one file keep each other's changes. An
// empty path makes a store in memory only. Any thread may use a store.
class Config {
 public:
  // A missing, unreadable or damaged file gives an empty store; it is not touched before the first change.
  explicit Config(std::filesystem::path path);
  Config(const Config&) = delete;
  Config& operator=(const Config&) = delete;

  void load();
  // Replaces the file by this store's content. Throws std::runtime_error when that fails.
  void save();
  // Saves when something has changed since the last save.
  void commit();
  bool IsDirty() const;

  // Sets one member and writes the file at once. Throws std::runtime_error when that fails; a change that could not be
  // written stays in memory until the next one.
  void Set(const std::string& key, JsonValue value);

  // The member's value; nothing when there is none.
  std::optional<JsonValue> Find(std::string_view key) const;
  std::string GetString(std::string_view key, const std::string& default_value) const;
  // The member converted to the type of the default: JsonValue, std::string, bool or a number.
  template <typename Value>
  Value Get(std::string_view key, Value default_value) const {
    const auto member = Find(key);
    return member ? member->As<Value>() : default_value;
  }

 private:
  void write() ZELL_REQUIRES(mutex_);
  void write_changes() ZELL_REQUIRES(mutex_);

  const std::filesystem::path path_;
  mutable Mutex mutex_;                         // taken before the lock of the file
  JsonValue document_ ZELL_GUARDED_BY(mutex_);  // always a hash
  bool dirty_ ZELL_GUARDED_BY(mutex_) = false;
};

}  // namespace zell
