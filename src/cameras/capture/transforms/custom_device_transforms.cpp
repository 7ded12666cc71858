#include "cameras/capture/transforms/custom_device_transforms.h"

#include <fstream>
#include <utility>

#include "foundation/config/SettingsFile.h"
#include "foundation/log/Logger.h"
#include "foundation/paths/Directories.h"

namespace zell {

custom_device_transforms::custom_device_transforms()
    : file_path_(GetConfigDirectory() + "/custom_device_transforms.json") {
  std::ifstream file(file_path_);
  if (!file) return;
  JsonValue content;
  JsonValue::Read(file, content);
  transforms_ = content.GetHash();
}

std::optional<Matrix4f> custom_device_transforms::get(const std::string& key) const {
  const MutexLock lock(mutex_);
  const auto found = transforms_.find(key);
  if (found == transforms_.end()) return std::nullopt;
  const JsonValue::Array& elements = found->second.GetArray();
  if (elements.size() != 16) {
    ZELL_LOG(console, error, "Invalid device transform: Did not contain 16 elements.");
    return std::nullopt;
  }
  Matrix4f transform;
  for (int i = 0; i < 16; ++i) transform.data()[i] = elements[i].AsFloat();
  return transform;
}

void custom_device_transforms::set(const std::string& key, const Matrix4f& transform) {
  const Eigen::Matrix4d elements = transform.cast<double>();
  change([&](JsonValue::Hash& transforms) {
    transforms.insert_or_assign(key, JsonValue::Array(elements.data(), elements.data() + 16));
    return true;
  });
  ZELL_LOG(console, info, "Set custom device transform");
}

void custom_device_transforms::unset(const std::string& key) {
  change([&](JsonValue::Hash& transforms) { return transforms.erase(key) > 0; });
}

void custom_device_transforms::change(const std::function<bool(JsonValue::Hash&)>& edit) {
  JsonValue::Hash changed;
  const auto edit_and_keep = [&](JsonValue::Hash& transforms) {
    const bool write = edit(transforms);
    changed = transforms;
    return write;
  };
  ChangeSettingsFile(file_path_, edit_and_keep, DamagedSettings::Refuse, JsonFormat{});
  const MutexLock lock(mutex_);
  transforms_ = std::move(changed);
}

}  // namespace zell
