// What a camera device needs besides reading its frames: its settings, its motion sensors and its temperature.
#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <optional>
#include <thread>

#include "data/ImuSample.h"
#include "tracking/runner/TrackingRunner.h"

namespace zell {

// Runs on a thread of its own from construction until the runner is asked to end. An exception of the device ends it
// early.
class TrackingRunner::AuxiliaryLoop {
 public:
  AuxiliaryLoop(TrackingRunner& runner, bool imu_open);

  bool has_failed() const { return failed_; }
  void join() { thread_.join(); }

 private:
  using Clock = std::chrono::steady_clock;

  void run();
  void run_turn();
  void fetch_imu_calibration();
  void serve_settings();
  void report_temperature();
  void read_imu();
  void report_sample(const ImuSample& sample);

  TrackingRunner& runner_;
  CaptureDevice& device_;
  const bool imu_open_;

  std::optional<ImuCalibration> imu_calibration_;
  bool receiving_imu_ = false;
  int64_t previous_sample_time_ = 0;  // of the device's clock
  Clock::time_point last_imu_time_ = Clock::now();
  std::optional<Clock::time_point> last_settings_read_, last_temperature_report_;

  std::atomic<bool> failed_ = false;
  std::jthread thread_;
};

}  // namespace zell
