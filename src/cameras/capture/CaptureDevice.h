// What every camera device answers, real or replayed.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "calibration/Calibration.h"
#include "data/CameraOrientation.h"
#include "data/ImageFrame.h"
#include "data/ImuSample.h"
#include "data/Matrix4f.h"
#include "data/SelectionAttributes.h"
#include "data/Size.h"
#include "data/TrackingMode.h"
#include "foundation/threads/Mutex.h"

namespace zell {

// The frame loop calls read and the auxiliary loop ReadImu while other threads change settings and ask questions, so
// a device guards its state with one short mutex that it never holds while waiting or writing a file.
class CaptureDevice {
 public:
  virtual ~CaptureDevice() = default;

  virtual bool open() = 0;
  virtual void close() = 0;
  virtual bool is_open() const = 0;
  // Pixels that nobody else holds: the frame is masked and turned in place. Empty when there was no frame within 1 s.
  virtual std::shared_ptr<ImageFrame> read() = 0;

  virtual double get_fps() const = 0;
  virtual bool set_fps(double fps) = 0;
  virtual bool is_valid_fps(double fps) const = 0;
  virtual Size get_resolution() const = 0;           // the stacked image
  virtual Size get_camera_resolution() const = 0;    // one camera
  virtual uint8_t get_camera_count() const = 0;      // 0 when closed
  virtual uint64_t get_last_frame_time() const = 0;  // microseconds since the epoch

  virtual int64_t get_exposure() const = 0;  // nanoseconds
  virtual bool set_exposure(int64_t nanoseconds, bool force) = 0;
  virtual int32_t get_gain() const = 0;
  virtual bool set_gain(int32_t gain) = 0;
  virtual bool adjust_illumination(float relative_step) = 0;
  virtual void reset_exposure() {}
  virtual bool supports_auto_exposure() const { return false; }
  virtual float gamma_correct(float value) const { return value; }
  virtual std::optional<uint64_t> get_led_pulse_width() const { return std::nullopt; }  // nanoseconds
  virtual bool set_led_pulse_width(uint64_t) { return false; }

  virtual std::shared_ptr<const Calibration> get_calibration() const = 0;  // empty when closed
  virtual std::string get_calibration_type() const = 0;                    // "" without a calibration
  virtual std::string get_device_type() const = 0;                         // the model's name
  virtual std::string get_serial_number() const { return "UNKNOWN"; }
  virtual std::string get_firmware_version() const { return "UNKNOWN"; }
  virtual std::optional<uint8_t> get_usb_speed() const { return std::nullopt; }
  virtual TrackingMode get_default_tracking_mode() const = 0;

  virtual void set_camera_orientation(CameraOrientation) {}
  virtual bool is_isp_enabled() const { return false; }
  virtual void set_isp_enabled(bool) {}
  virtual void set_device_status(bool /*tracking*/) {}
  virtual bool set_immersed(bool) { return false; }
  virtual bool requires_device_models() const { return false; }
  virtual bool has_temperature_sensor() const { return false; }
  virtual std::vector<float> get_temperatures() const { return {}; }

  virtual bool has_device_transform() const { return false; }
  virtual bool has_custom_device_transform() const { return false; }
  virtual bool is_device_transform_configurable() const { return false; }
  virtual Matrix4f get_device_transform() { return Matrix4f::Identity(); }
  virtual bool set_device_transform(const Matrix4f&) { return false; }
  virtual bool unset_device_transform() { return false; }

  virtual bool OpenImu() { return false; }
  virtual std::optional<ImuCalibration> GetImuCalibration() { return std::nullopt; }
  virtual std::optional<ImuSample> ReadImu() { return std::nullopt; }  // answers within 1 s

  virtual SelectionAttributes getSelectionAttributes();  // camera resolution and count, selected
  virtual bool applySelectionAttributes(const SelectionAttributes&) { return true; }

  // Called when the device's own description changes. The callback only posts work.
  virtual void set_on_device_change_callback(std::function<void()> callback);
  virtual void clear_on_device_change_callback();

 protected:
  bool notify_device_change();  // calls a copy of the callback, outside the lock; false when there is none

 private:
  Mutex callback_mutex_;
  std::function<void()> on_device_change_ ZELL_GUARDED_BY(callback_mutex_);
};

// Finds the devices of one kind and makes them. It guards its own device map, and makes devices and calls
// on_device_change outside that lock.
class CaptureDeviceManager : public std::enable_shared_from_this<CaptureDeviceManager> {
 public:
  virtual ~CaptureDeviceManager() = default;

  virtual bool initialise() = 0;
  virtual void shutdown() = 0;
  virtual bool is_initialised() const = 0;
  virtual std::vector<uint32_t> get_device_ids() = 0;
  virtual std::shared_ptr<CaptureDevice> get_device(uint32_t id) = 0;  // empty for an unknown id
  virtual void remove_device(uint32_t id) = 0;
  virtual bool reboot_device(uint32_t id) = 0;

  // Set by the device layer before initialise and emptied after shutdown, so it needs no lock.
  std::function<void()> on_device_change;
};

}  // namespace zell
