// The place of one device in the user's space.
#pragma once

#include <string>

#include "cameras/capture/transforms/custom_device_transforms.h"
#include "data/Matrix4f.h"
#include "foundation/threads/Mutex.h"

namespace zell {

// A device owns one of these. The transform in force is the user's own for the device's serial number, else the
// user's "default", else the built-in one of the model, else the identity. Any thread may call.
class DeviceTransform {
 public:
  bool is_resolved() const;  // some transform was found
  bool is_custom() const;    // the user set it

  Matrix4f get(const std::string& serial_number, const std::string& model);
  // Both store the change for later runs. A std::runtime_error says that the file could not be written; the new
  // transform is then in force until the process ends.
  void set(const std::string& serial_number, const Matrix4f& transform);
  void unset(const std::string& serial_number, const std::string& model);

 private:
  Matrix4f resolve(const std::string& serial_number, const std::string& model) ZELL_REQUIRES(mutex_);

  custom_device_transforms custom_transforms_;
  Mutex change_mutex_ ZELL_ACQUIRED_BEFORE(mutex_);  // one change at a time, held while the file is written
  mutable Mutex mutex_;                              // never held while a file is written
  Matrix4f transform_ ZELL_GUARDED_BY(mutex_) = Matrix4f::Identity();
  bool resolved_ ZELL_GUARDED_BY(mutex_) = false;
  bool custom_ ZELL_GUARDED_BY(mutex_) = false;
};

}  // namespace zell
