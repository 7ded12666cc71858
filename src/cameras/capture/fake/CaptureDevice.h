// A recording that plays as a camera.
#pragma once

#include <atomic>
#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "cameras/capture/CaptureDevice.h"
#include "cameras/capture/fake/FakeDeviceDescription.h"
#include "cameras/capture/fake/ImuCapture.h"
#include "cameras/capture/transforms/DeviceTransform.h"
#include "cameras/recording/IVideoCapture.h"
#include "foundation/threads/Mutex.h"

namespace zell::fake {

// Frames and motion samples come at the recorded pace, each counted from the delivery before it, unless the
// description asks for fast playback. Closing and opening again goes on where playback stopped.
class CaptureDevice : public zell::CaptureDevice {
 public:
  // Loads the recording. Throws when it cannot be played.
  CaptureDevice(uint32_t id, const FakeDeviceDescription& description);
  // Plays the given source in place of the description's recording.
  CaptureDevice(uint32_t id, const FakeDeviceDescription& description, std::unique_ptr<IVideoCapture> video);
  ~CaptureDevice() override;

  bool open() override;
  void close() override;
  bool is_open() const override { return open_; }
  std::shared_ptr<ImageFrame> read() override;  // also empty at the end of the recording

  double get_fps() const override;  // not a number when closed
  bool set_fps(double fps) override;
  bool is_valid_fps(double) const override { return true; }
  Size get_resolution() const override;
  Size get_camera_resolution() const override;
  uint8_t get_camera_count() const override;
  uint64_t get_last_frame_time() const override;

  int64_t get_exposure() const override;
  bool set_exposure(int64_t nanoseconds, bool force) override;
  int32_t get_gain() const override { return 0; }
  bool set_gain(int32_t) override { return false; }
  bool adjust_illumination(float) override { return true; }

  std::shared_ptr<const Calibration> get_calibration() const override;
  std::string get_calibration_type() const override;
  std::string get_device_type() const override { return device_type_; }
  std::string get_serial_number() const override { return serial_number_; }
  TrackingMode get_default_tracking_mode() const override { return default_tracking_mode_; }
  bool has_temperature_sensor() const override { return !temperatures_.empty(); }
  std::vector<float> get_temperatures() const override { return temperatures_; }

  bool has_device_transform() const override { return transform_.is_resolved(); }
  bool has_custom_device_transform() const override { return transform_.is_custom(); }
  bool is_device_transform_configurable() const override { return transform_configurable_; }
  Matrix4f get_device_transform() override;
  bool set_device_transform(const Matrix4f& transform) override;
  bool unset_device_transform() override;

  bool OpenImu() override;
  std::optional<ImuCalibration> GetImuCalibration() override;
  std::optional<ImuSample> ReadImu() override;

  SelectionAttributes getSelectionAttributes() override;
  bool applySelectionAttributes(const SelectionAttributes& attributes) override;  // rate and frame subtraction only

  void set_on_device_change_callback(std::function<void()> callback) override;

 private:
  using SteadyTime = std::chrono::steady_clock::time_point;

  std::shared_ptr<ImageFrame> make_frame(cv::Mat&& image, bool illuminated) const ZELL_REQUIRES(mutex_);
  void announce_transform();
  bool mixes_dark_frames() const;

  const std::string serial_number_;
  const std::string device_type_;
  const TrackingMode default_tracking_mode_;
  const std::vector<float> temperatures_;
  const bool fast_playback_;
  const bool precise_frame_timing_;  // spend processor time to deliver frames on the dot
  const bool transform_configurable_;
  const bool stereo_only_;  // raw recordings always hold two cameras

  DeviceTransform transform_;  // has its own lock

  mutable Mutex mutex_;  // released while waiting for a frame or sample to be due
  Condition closed_;
  std::atomic<bool> open_ = false;  // written under the mutex, read without it by the loops that spin
  std::unique_ptr<IVideoCapture> video_ ZELL_GUARDED_BY(mutex_);
  ImuCapture imu_;  // its samples are read under the mutex; the rest never changes
  // Deliveries since the device was opened.
  std::optional<SteadyTime> last_frame_ ZELL_GUARDED_BY(mutex_), last_imu_sample_ ZELL_GUARDED_BY(mutex_);
  uint64_t last_frame_time_ ZELL_GUARDED_BY(mutex_) = 0;  // microseconds since the epoch
  int64_t exposure_ ZELL_GUARDED_BY(mutex_) = 0;
};

}  // namespace zell::fake
