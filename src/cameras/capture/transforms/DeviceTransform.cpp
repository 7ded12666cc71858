#include "cameras/capture/transforms/DeviceTransform.h"

#include "cameras/capture/transforms/DefaultDeviceTransforms.h"
#include "foundation/log/Logger.h"

namespace zell {

bool DeviceTransform::is_resolved() const {
  const MutexLock lock(mutex_);
  return resolved_;
}

bool DeviceTransform::is_custom() const {
  const MutexLock lock(mutex_);
  return custom_;
}

Matrix4f DeviceTransform::get(const std::string& serial_number, const std::string& model) {
  const MutexLock lock(mutex_);
  return resolved_ ? transform_ : resolve(serial_number, model);
}

void DeviceTransform::set(const std::string& serial_number, const Matrix4f& transform) {
  const MutexLock change(change_mutex_);
  {
    const MutexLock lock(mutex_);
    transform_ = transform;
    resolved_ = custom_ = true;
  }
  custom_transforms_.set(serial_number, transform);
}

void DeviceTransform::unset(const std::string& serial_number, const std::string& model) {
  const MutexLock change(change_mutex_);
  {
    const MutexLock lock(mutex_);
    transform_ = Matrix4f::Identity();  // and still resolved: nobody may look up the entry that is about to go
  }
  custom_transforms_.unset(serial_number);
  const MutexLock lock(mutex_);
  resolved_ = custom_ = false;
  resolve(serial_number, model);
}

Matrix4f DeviceTransform::resolve(const std::string& serial_number, const std::string& model) {
  auto custom = custom_transforms_.get(serial_number);
  if (!custom) custom = custom_transforms_.get("default");
  if (custom) {
    transform_ = *custom;
    resolved_ = custom_ = true;
  } else if (const Matrix4f* built_in = FindDefaultDeviceTransform("N/A", model)) {
    transform_ = *built_in;
    resolved_ = true;
  } else {
    ZELL_LOG(console, debug, "No default device transform found for this device. Returning Identity");
  }
  return transform_;
}

}  // namespace zell
