// A camera whose frames and answers a test decides. Any thread may use it.
#pragma once

#include <atomic>
#include <chrono>
#include <functional>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "cameras/capture/CaptureDevice.h"
#include "tests/calibration/Examples.h"

// Starts out open, so a runner can use it without a call to open(). The values are atomic because
// a test changes them while the runner's threads read. The std::function hooks aren't, so they
// must be in place before another thread can call them.
class ScriptedDevice : public zell::CaptureDevice {
 public:
  static constexpr int kWidth = 8, kHeight = 6;  // of one camera

  // Without it a grey frame comes every `interval`. Set it before anybody reads.
  std::function<std::shared_ptr<zell::ImageFrame>()> on_read;
  std::atomic<std::chrono::microseconds> interval{std::chrono::milliseconds(1)};
  std::atomic<uint8_t> cameras = 2;
  std::atomic<uint64_t> frames_read = 0;
  std::atomic<int32_t> gain = 0;
  std::atomic<int64_t> exposure = 0;
  std::atomic<double> fps = 90;
  std::atomic<bool> takes_attributes = true;
  std::atomic<bool> has_calibration = true;
  std::atomic<int> orientation = 0;
  std::function<void()> on_get_gain;
  std::function<std::optional<zell::ImuSample>()> on_read_imu;  // none: there is no motion sensor
  std::optional<zell::ImuCalibration> imu_calibration;

  // The images of the cameras lie below each other in one matrix, so two cameras of 8x6 give 12
  // rows and 8 columns. The three vectors hold a zero for each camera.
  static std::shared_ptr<zell::ImageFrame> MakeFrame(bool dark = false, uint8_t cameras = 2, int width = kWidth,
                                                     int height = kHeight, uint8_t grey = 100) {
    return std::make_shared<zell::ImageFrame>(cv::Mat(height * cameras, width, CV_8UC1, cv::Scalar(grey)), dark,
                                              cameras, std::vector<uint32_t>(cameras), std::vector<uint32_t>(cameras),
                                              std::vector<uint32_t>(cameras));
  }

  bool open() override { return open_ = true; }
  void close() override { open_ = false; }
  bool is_open() const override { return open_; }
  std::shared_ptr<zell::ImageFrame> read() override {
    if (!open_) return nullptr;
    auto frame = on_read ? on_read() : nullptr;
    // Asks for the hook and not for the frame, so that a null from on_read stays a null and isn't
    // replaced by a grey frame.
    if (!on_read) {
      std::this_thread::sleep_for(interval.load());
      frame = MakeFrame(false, cameras);
    }
    // Nulls don't count, so get_last_frame_time() stands still while a test lets the frames stop.
    if (frame) ++frames_read;
    return frame;
  }

  double get_fps() const override { return fps; }
  bool set_fps(double value) override {
    // Kept even when it is refused: after set_fps(-1) returned false, get_fps() gives -1.
    fps = value;
    return is_valid_fps(value);
  }
  bool is_valid_fps(double value) const override { return value > 0; }
  // Covers the whole stack of cameras: 8x24 with four of them, where get_camera_resolution() stays
  // 8x6.
  zell::Size get_resolution() const override { return {kWidth, kHeight * cameras}; }
  zell::Size get_camera_resolution() const override { return {kWidth, kHeight}; }
  uint8_t get_camera_count() const override { return open_ ? cameras.load() : 0; }
  uint64_t get_last_frame_time() const override { return 1000 * frames_read; }
  int64_t get_exposure() const override { return exposure; }
  bool set_exposure(int64_t nanoseconds, bool) override {
    exposure = nanoseconds;
    return true;
  }
  int32_t get_gain() const override {
    // Comes before the value is read. What the hook throws reaches the caller, which is how a test
    // makes a setting fail.
    if (on_get_gain) on_get_gain();
    return gain;
  }
  bool set_gain(int32_t value) override {
    gain = value;
    return true;
  }
  bool adjust_illumination(float) override { return true; }
  std::shared_ptr<const zell::Calibration> get_calibration() const override {
    return has_calibration ? calibration_ : nullptr;
  }
  std::string get_calibration_type() const override { return has_calibration ? "kbrad4" : ""; }
  std::string get_device_type() const override { return "Scripted"; }
  std::string get_serial_number() const override { return "S1"; }
  zell::TrackingMode get_default_tracking_mode() const override { return zell::TrackingMode::Desktop; }
  void set_camera_orientation(zell::CameraOrientation value) override { orientation = static_cast<int>(value); }
  bool applySelectionAttributes(const zell::SelectionAttributes&) override { return takes_attributes; }
  bool is_device_transform_configurable() const override { return true; }
  zell::Matrix4f get_device_transform() override {
    const std::lock_guard lock(mutex_);
    return transform_;
  }
  bool set_device_transform(const zell::Matrix4f& transform) override {
    const std::lock_guard lock(mutex_);
    transform_ = transform;
    return true;
  }
  // ReadImu() relies on this answer: without a hook it would call an empty std::function, which
  // throws std::bad_function_call.
  bool OpenImu() override { return on_read_imu != nullptr; }
  std::optional<zell::ImuCalibration> GetImuCalibration() override { return imu_calibration; }
  std::optional<zell::ImuSample> ReadImu() override { return on_read_imu(); }

 private:
  std::atomic<bool> open_ = true;
  // Describes two cameras whatever `cameras` says. It stays here while has_calibration hides it,
  // so a test can take it away and give it back.
  const std::shared_ptr<const zell::Calibration> calibration_ =
      std::make_shared<kr::KbRad4>(std::vector{ExampleKbRad4Camera(), ExampleKbRad4Camera(-0.064f)});
  std::mutex mutex_;
  zell::Matrix4f transform_ = zell::Matrix4f::Identity();
};
