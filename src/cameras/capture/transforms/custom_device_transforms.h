// The device transforms that users set, kept across restarts.
#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <string>

#include "data/Matrix4f.h"
#include "foundation/json/JsonValue.h"
#include "foundation/threads/Mutex.h"

namespace zell {

// One device's view of "custom_device_transforms.json" in the configuration directory: serial number (or "default")
// to 16 numbers, column by column. Every device has its own object; a change re-reads the file, so that devices keep
// each other's entries. Any thread may call.
class custom_device_transforms {
 public:
  // Throws a bare std::exception when the file holds anything but a JSON object. No file means no transforms.
  custom_device_transforms();

  // The same exception for an entry that is no array.
  std::optional<Matrix4f> get(const std::string& key) const;
  // Both throw std::runtime_error when the file cannot be written or holds anything but a JSON object.
  void set(const std::string& key, const Matrix4f& transform);
  void unset(const std::string& key);

 private:
  // Edits the file's present content and takes it over; `edit` says whether there is anything to write.
  void change(const std::function<bool(JsonValue::Hash& transforms)>& edit);

  std::filesystem::path file_path_;
  mutable Mutex mutex_;  // never held while the file is read or written
  JsonValue::Hash transforms_ ZELL_GUARDED_BY(mutex_);
};

}  // namespace zell
