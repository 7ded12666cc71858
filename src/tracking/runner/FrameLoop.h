// The road of a frame from the camera device through the hand tracker to the listener.
#pragma once

#include <chrono>
#include <cstdint>
#include <exception>
#include <memory>
#include <opencv2/core/mat.hpp>
#include <optional>
#include <vector>

#include "data/FrameInfo.h"
#include "foundation/metrics/StatsCounter.h"
#include "tracking/hand_tracker/HandTracker.h"
#include "tracking/runner/AuxiliaryLoop.h"
#include "tracking/runner/FrameSet.h"
#include "tracking/runner/LowPower.h"
#include "tracking/runner/MessageHandler.h"
#include "tracking/runner/TrackingRunner.h"

namespace zell {

// Lives as long as the runner's thread and is used by it alone.
class TrackingRunner::FrameLoop {
 public:
  explicit FrameLoop(TrackingRunner& runner);
  void run();

 private:
  using Clock = std::chrono::steady_clock;
  using Frame = std::shared_ptr<ImageFrame>;

  // What the hand tracker made of a frame, or of the set that the frame completed.
  struct Outcome {
    FrameInfo info;
    cv::Mat image;
    std::vector<kr::TrackingHands> results;  // one per device id
  };

  struct Counters {
    static StatsCounter::Counter& find(const char* name) { return StatsCounter::instance().counter(name); }

    StatsCounter::Counter& frame_id = find("tracking::frame_id");
    StatsCounter::Counter& processed_frame = find("tracking::processed_frame");
    StatsCounter::Counter& framerate = find("tracking::framerate");
    StatsCounter::Counter& latency = find("tracking::latency");  // nanoseconds
    StatsCounter::Counter& dropped_frame = find("tracking::dropped_frame");
    StatsCounter::Counter& tracking_process_failure = find("tracking::tracking_process_failure");
  };

  bool open_imu();
  void finish(AuxiliaryLoop& auxiliary_loop);
  bool run_turn();  // false when the loop must end
  bool retry_after(const std::exception& error);

  void handle_frame_or_rest();
  bool handle_next_frame();  // false when none came, or one that was only recorded
  void miss_frame(Clock::time_point now);
  void receive_frame(Clock::time_point now);
  bool track(Frame frame, int64_t index);  // false when it was only recorded

  void post_to_fiducial_tracker(const ImageFrame& frame, int64_t timestamp);
  void fit_tracking_size(Frame& frame) const;
  bool record(const ImageFrame& frame);  // false when the frame must not be tracked
  void estimate_head_pose(const FrameInfo& info, const Frame& frame);

  Outcome evaluate(const FrameInfo& info, const Frame& frame);
  void evaluate_set(Outcome& outcome, const Frame& frame);
  void evaluate_single(Outcome& outcome, const Frame& frame);

  void report(const Outcome& outcome);
  void report_results(const Outcome& outcome);
  cv::Mat image_for_clients(const Outcome& outcome, int cameras) const;
  std::shared_ptr<const UndistortionTables> undistortion_table(int cameras);

  TrackingRunner& runner_;
  CaptureDevice& device_;
  HandTracker& hand_tracker_;
  MessageHandler messages_;
  LowPower low_power_;
  FrameSet frame_set_;

  int64_t next_index_ = 0;
  std::optional<uint64_t> empty_reads_;  // since the last frame; nothing before the first one
  bool receiving_frames_ = false;
  bool exit_posted_ = false;
  Clock::time_point last_frame_time_ = Clock::now();
  const Counters counters_;
  int retry_count_ = 0;  // exceptions since the last frame that went through
};

}  // namespace zell
