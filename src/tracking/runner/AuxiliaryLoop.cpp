#include "tracking/runner/AuxiliaryLoop.h"

#include <exception>
#include <string>

#include "foundation/log/Logger.h"
#include "tracking/runner/Listener.h"

namespace zell {

using std::chrono::milliseconds;

namespace {

bool is_due(const std::optional<std::chrono::steady_clock::time_point>& last, milliseconds interval) {
  return !last || std::chrono::steady_clock::now() - *last > interval;
}

}  // namespace

TrackingRunner::AuxiliaryLoop::AuxiliaryLoop(TrackingRunner& runner, bool imu_open)
    : runner_(runner), device_(*runner.capture_device_), imu_open_(imu_open), thread_([this] { run(); }) {}

void TrackingRunner::AuxiliaryLoop::run() try {
  if (imu_open_) fetch_imu_calibration();
  while (runner_.state_ != State::ExitRequested) run_turn();
  ZELL_LOG(console, info, "Auxilliary thread exited gracefully");
} catch (const std::exception& error) {
  ZELL_LOG(console, error, "Auxilliary loop ended by exception: {}", error.what());
  failed_ = true;
}

void TrackingRunner::AuxiliaryLoop::fetch_imu_calibration() try {
  imu_calibration_ = device_.GetImuCalibration();
  if (!imu_calibration_) ZELL_LOG(console, warning, "No IMU calibration detected. Continuing with uncalibrated data");
} catch (const std::exception& error) {
  ZELL_LOG(console, warning, "Failed to fetch IMU calibration from device: {}", error.what());
}

void TrackingRunner::AuxiliaryLoop::run_turn() {
  serve_settings();
  report_temperature();
  if (imu_open_ && runner_.state_ != State::Idle) return read_imu();
  runner_.camera_settings_.wait_for_request(milliseconds(50));
  last_imu_time_ = Clock::now();
}

void TrackingRunner::AuxiliaryLoop::serve_settings() {
  if (const auto fps = runner_.camera_settings_.apply_requests(device_)) {
    const MutexLock lock(runner_.state_mutex_);
    runner_.model_request_.fps = fps;
  }
  if (!is_due(last_settings_read_, milliseconds(250))) return;
  runner_.camera_settings_.read_values(device_);
  last_settings_read_ = Clock::now();
}

void TrackingRunner::AuxiliaryLoop::report_temperature() {
  const auto interval = runner_.settings_.temperature_interval;
  if (!interval || !is_due(last_temperature_report_, *interval)) return;
  runner_.listener_.onDeviceTemperature(runner_.first_device_id(), device_.get_temperatures());
  last_temperature_report_ = Clock::now();
}

void TrackingRunner::AuxiliaryLoop::read_imu() {
  const Clock::time_point start = Clock::now();
  const auto sample = device_.ReadImu();
  const Clock::time_point now = Clock::now();
  const auto timeout = runner_.settings_.no_imu_device_reboot_timeout;
  if (timeout && now - last_imu_time_ > *timeout)
    runner_.report_broken_device("IMU data " + runner_.device_.serial, "tracking::broken_device_imu");

  if (receiving_imu_ != sample.has_value()) {
    receiving_imu_ = sample.has_value();
    ZELL_LOG(console, warning, "run_device_tracker {}receiving IMU samples", receiving_imu_ ? "" : "error ");
  }
  if (!sample) {
    if (now - start < milliseconds(1)) std::this_thread::sleep_for(milliseconds(5));
  } else if (sample->device_us != previous_sample_time_) {
    report_sample(*sample);
    last_imu_time_ = now;
    previous_sample_time_ = sample->device_us;
  }
}

void TrackingRunner::AuxiliaryLoop::report_sample(const ImuSample& sample) {
  constexpr uint32_t kAllValues = 7;
  ZellIMUEvent event{.timestamp = sample.system_us,
                     .timestamp_2 = sample.device_us,
                     .flags = kAllValues,
                     .accelerometer = {sample.accel[0], sample.accel[1], sample.accel[2]},
                     .gyroscope = {sample.gyro[0], sample.gyro[1], sample.gyro[2]},
                     .temperature = sample.temperature};
  if (imu_calibration_) {
    event.accelerometer = TransformPoint3x4(*imu_calibration_, ImuSensor::Accelerometer, event.accelerometer);
    event.gyroscope = TransformPoint3x4(*imu_calibration_, ImuSensor::Gyroscope, event.gyroscope);
  }
  for (const uint32_t id : runner_.device_ids()) runner_.listener_.onIMU(id, event, runner_);
}

}  // namespace zell
