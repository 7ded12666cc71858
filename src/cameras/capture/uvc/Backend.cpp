#include "cameras/capture/uvc/Backend.h"

namespace camuvc {
namespace {

class NoCameras : public Backend {
 public:
  std::vector<Camera> enumerate() override { return {}; }
  void set_change_callback(std::function<void()>) override {}
  std::string serial_number(const Camera&) override { return {}; }
  std::shared_ptr<zell::uvc::CaptureDevice> make_device(const Camera&, const CaptureDeviceCharacteristics&) override {
    return nullptr;
  }
};

}  // namespace

std::unique_ptr<Backend> create_backend() {
  return std::make_unique<NoCameras>();
}

}  // namespace camuvc
