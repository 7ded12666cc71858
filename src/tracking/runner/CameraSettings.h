// The camera settings that others ask for and read, while one thread alone talks to the device.
#pragma once

#include <chrono>
#include <cstdint>
#include <optional>

#include "cameras/capture/CaptureDevice.h"
#include "foundation/threads/Mutex.h"

namespace zell {

class CameraSettings {
 public:
  struct Exposure {
    int64_t nanoseconds = 0;
    bool force = false;
  };
  // Of each setting the latest request holds.
  struct Requests {
    std::optional<float> exposure_adjustment;  // a relative step
    std::optional<int32_t> gain;
    std::optional<int64_t> pulse_width;  // nanoseconds
    std::optional<double> fps;
    std::optional<Exposure> exposure;
  };
  // What the device last said.
  struct Values {
    int32_t gain = 0;
    int64_t pulse_width = 0, exposure = 0;  // nanoseconds
    double fps = 0;
  };

  // Any thread.
  template <typename Value>
  void request(std::optional<Value> Requests::*setting, Value value) ZELL_EXCLUDES(mutex_) {
    const MutexLock lock(mutex_);
    requests_.*setting = value;
    has_requests_ = true;
    requested_.notify_one();
  }
  Values values() const ZELL_EXCLUDES(mutex_);

  // The thread that talks to the device. The second gives the frame rate that it has applied.
  void wait_for_request(std::chrono::milliseconds timeout) ZELL_EXCLUDES(mutex_);
  std::optional<double> apply_requests(CaptureDevice& device) ZELL_EXCLUDES(mutex_);
  void read_values(const CaptureDevice& device) ZELL_EXCLUDES(mutex_);

 private:
  mutable Mutex mutex_;  // never held while the device is called
  Condition requested_;
  bool has_requests_ ZELL_GUARDED_BY(mutex_) = false;
  Requests requests_ ZELL_GUARDED_BY(mutex_);
  Values values_ ZELL_GUARDED_BY(mutex_);
};

}  // namespace zell
