// The border to the library that talks to real USB cameras.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "cameras/capture/characteristics/CaptureDeviceCharacteristics.h"
#include "cameras/capture/uvc/CaptureDevice.h"

namespace camuvc {

struct Camera {
  uint32_t vendor_id = 0, product_id = 0;
  std::string path;  // of this attachment: a camera that is plugged in again comes with another path

  friend bool operator==(const Camera&, const Camera&) = default;
};

class Backend {
 public:
  virtual ~Backend() = default;

  virtual std::vector<Camera> enumerate() = 0;
  // The callback may come from any thread. When this call returns, no call of the earlier callback is running.
  virtual void set_change_callback(std::function<void()> callback) = 0;
  virtual std::string serial_number(const Camera& camera) = 0;
  virtual std::shared_ptr<zell::uvc::CaptureDevice> make_device(const Camera& camera,
                                                                const CaptureDeviceCharacteristics& kind) = 0;
};

// The built-in back end, which never finds a camera.
std::unique_ptr<Backend> create_backend();

}  // namespace camuvc
