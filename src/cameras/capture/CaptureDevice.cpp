/*
 * Derives the default selection attributes from the device's own answers, and keeps one change
 * callback behind a mutex.
 */
#include "cameras/capture/CaptureDevice.h"

#include <utility>

namespace zell {

SelectionAttributes CaptureDevice::getSelectionAttributes() {
  SelectionAttributes attributes;
  const Size camera = get_camera_resolution();
  attributes.resolution.selected = {camera.width, camera.height};
  attributes.cameraCount.selected = get_camera_count();
  return attributes;
}

void CaptureDevice::set_on_device_change_callback(std::function<void()> callback) {
  const MutexLock lock(callback_mutex_);
  on_device_change_ = std::move(callback);
}

void CaptureDevice::clear_on_device_change_callback() {
  set_on_device_change_callback(nullptr);
}

bool CaptureDevice::notify_device_change() {
  std::function<void()> callback;
  {
    const MutexLock lock(callback_mutex_);
    // The copy lets the callback run unlocked; if it set or cleared the callback under the lock,
    // it would lock the same mutex again.
    callback = on_device_change_;
  }
  if (callback) callback();
  return callback != nullptr;
}

}  // namespace zell
