#include "tracking/runner/FrameLoop.h"

#include <algorithm>
#include <opencv2/imgproc.hpp>
#include <thread>
#include <utility>

#include "foundation/json/SaturatingCast.h"
#include "foundation/log/Logger.h"
#include "tracking/runner/HeadPoseEstimator.h"
#include "tracking/runner/Listener.h"
#include "wire/telemetry/TelemetryHost.h"

namespace zell {

using tracking_runner::ControlMessage;
using tracking_runner::MessageType;

namespace {

// To whoever watches the server.
void send_to_viewers(const cv::Mat& image) {
  TelemetryHost* const host = TelemetryHost::GetInstance();
  if (!host) return;
  const auto streaming = host->GetImageStreaming();
  if (streaming->HasImageSubscribers()) streaming->SendTrackingImage(image);
}

}  // namespace

TrackingRunner::FrameLoop::FrameLoop(TrackingRunner& runner)
    : runner_(runner),
      device_(*runner.capture_device_),
      hand_tracker_(*runner.hand_tracker_),
      messages_(runner),
      low_power_(runner.settings_.low_power, Clock::now()) {}

void TrackingRunner::FrameLoop::run() {
  runner_.listener_.onTrackingModeChanged(runner_.first_device_id(), runner_.tracking_mode(), runner_);
  AuxiliaryLoop auxiliary_loop(runner_, open_imu());
  while (!auxiliary_loop.has_failed() && run_turn()) {
  }
  finish(auxiliary_loop);
}

bool TrackingRunner::FrameLoop::open_imu() try { return device_.OpenImu(); } catch (const std::exception& error) {
  ZELL_LOG(console, warning, "Attempted to open IMU but error was thrown: {}", error.what());
  return false;
}

void TrackingRunner::FrameLoop::finish(AuxiliaryLoop& auxiliary_loop) {
  if (auxiliary_loop.has_failed())
    ZELL_LOG(console, warning, "Error detected from auxilliary thread, tracking runner loop will now exit.");
  ZELL_LOG(console, info, "tracking loop end");
  if (runner_.state_ != State::ExitRequested) ZELL_LOG(console, warning, "tracking loop ended without request");
  messages_.finish_model_change();
  runner_.state_ = State::ExitRequested;
  ZELL_LOG(console, info, "Joining the auxilliary thread");
  auxiliary_loop.join();
  for (const uint32_t id : runner_.device_ids()) runner_.listener_.onStatusChanged(id, MessageType::Exit, runner_);
  runner_.state_ = State::Ended;
}

bool TrackingRunner::FrameLoop::run_turn() try {
  const bool was_idle = runner_.state_ == State::Idle;
  messages_.processQueue();
  if (was_idle) last_frame_time_ = Clock::now();  // nobody has missed a frame yet, however long the model took
  if (runner_.state_ == State::ExitRequested) return false;
  if (runner_.state_ == State::Idle) {
    runner_.messages_.wait_for_message(std::chrono::seconds(1));
  } else {
    handle_frame_or_rest();
  }
  return true;
} catch (const std::exception& error) {
  return retry_after(error);
}

bool TrackingRunner::FrameLoop::retry_after(const std::exception& error) {
  constexpr int kMaxRetries = 10;
  if (retry_count_ >= kMaxRetries) {
    ZELL_LOG(console, error, "tracking loop ended by exception: {} - reached max retry: {}", error.what(), kMaxRetries);
    const MutexLock lock(runner_.state_mutex_);
    runner_.status_message_ = "tracker stopped by exception";
    return false;
  }
  for (const uint32_t id : runner_.device_ids())
    runner_.listener_.onTrackingLoopFailed(id, runner_.capture_device_, runner_);
  ZELL_LOG(console, error, "tracking loop exception: {} - retry count: {}", error.what(), retry_count_);
  ++retry_count_;
  return true;
}

// Without tracking, a replayed camera would deliver frames faster than any disk can record them.
void TrackingRunner::FrameLoop::handle_frame_or_rest() {
  const Clock::time_point next_try = Clock::now() + std::chrono::milliseconds(5);
  if (!handle_next_frame()) std::this_thread::sleep_until(next_try);
}

bool TrackingRunner::FrameLoop::handle_next_frame() {
  const TicketLock no_model_change(runner_.evaluator_ticket_);
  const int64_t index = next_index_++;
  const auto started = std::chrono::system_clock::now();
  Frame frame = device_.read();
  const Clock::time_point now = Clock::now();
  if (!frame) {
    miss_frame(now);
    return false;
  }
  receive_frame(now);
  if (!track(std::move(frame), index)) return false;
  counters_.latency =
      static_cast<uint64_t>(std::chrono::nanoseconds(std::chrono::system_clock::now() - started).count());
  retry_count_ = 0;
  return true;
}

void TrackingRunner::FrameLoop::miss_frame(Clock::time_point now) {
  if (empty_reads_) ++*empty_reads_;
  const auto timeout = runner_.settings_.no_video_device_reboot_timeout;
  if (timeout && now - last_frame_time_ > *timeout)
    runner_.report_broken_device("frame data", "tracking::broken_device_frame");

  const bool was_receiving = std::exchange(receiving_frames_, false);
  if (!device_.is_open()) {
    if (std::exchange(exit_posted_, true)) return;
    ZELL_LOG(console, warning, "CaptureDevice has been closed");
    runner_.postMessage(std::make_shared<ControlMessage<MessageType::Exit>>());
  } else if (was_receiving) {
    ZELL_LOG(console, warning, "run_device_tracker error receiving video frames");
    frame_set_.reset();
    for (const uint32_t id : runner_.device_ids()) runner_.listener_.onDeviceFailure(id, runner_);
  }
}

void TrackingRunner::FrameLoop::receive_frame(Clock::time_point now) {
  last_frame_time_ = now;
  counters_.dropped_frame += empty_reads_.value_or(0);
  empty_reads_ = 0;
  if (std::exchange(receiving_frames_, true)) return;
  ZELL_LOG(console, warning, "run_device_tracker receiving video frames");
  for (const uint32_t id : runner_.device_ids()) runner_.listener_.onDeviceRecovered(id, runner_);
}

bool TrackingRunner::FrameLoop::track(Frame frame, int64_t index) {
  const auto timestamp = static_cast<int64_t>(device_.get_last_frame_time());
  post_to_fiducial_tracker(*frame, timestamp);
  fit_tracking_size(frame);
  if (!record(*frame)) return false;
  hand_tracker_.preprocess(*frame);
  const FrameInfo info{.frame_id = index, .timestamp = timestamp, .dark = frame->is_dark()};
  estimate_head_pose(info, frame);
  report(evaluate(info, frame));
  return true;
}

// It gets a copy in full size, since the frame changes later.
void TrackingRunner::FrameLoop::post_to_fiducial_tracker(const ImageFrame& frame, int64_t timestamp) {
  kr::fiducial::Tracker* const tracker = messages_.fiducial_tracker();
  if (!tracker || frame.is_dark() || frame.image_count() == 0) return;
  const cv::Mat first_camera = frame.image().rowRange(0, frame.height() / frame.image_count()).clone();
  tracker->post(std::make_shared<kr::fiducial::EventIn>(device_.get_calibration(), first_camera, timestamp));
}

void TrackingRunner::FrameLoop::fit_tracking_size(Frame& frame) const {
  const auto size = runner_.settings_.tracking_image_size;
  if (!size || (frame->width() == size->width && frame->height() == size->height)) return;
  cv::Mat image;
  cv::resize(frame->image(), image, {size->width, size->height}, 0, 0, cv::INTER_LINEAR);
  frame = std::make_shared<ImageFrame>(std::move(image), frame->is_dark(), frame->image_count(),
                                       std::vector(frame->exposure()), std::vector(frame->gain()),
                                       std::vector(frame->alpha()));
}

// A recording that has ended is put aside, because closing its files may take long.
bool TrackingRunner::FrameLoop::record(const ImageFrame& frame) {
  const MutexLock lock(runner_.recorder_mutex_);
  if (!runner_.recorder_) return true;
  if (runner_.recorder_->record_frame(frame)) return !runner_.pause_tracking_while_recording_;
  runner_.ended_recorder_ = std::move(runner_.recorder_);
  return true;
}

void TrackingRunner::FrameLoop::estimate_head_pose(const FrameInfo& info, const Frame& frame) {
  if (!runner_.head_pose_estimator_) return;
  if (const auto pose = runner_.head_pose_estimator_->estimate(info, frame))
    runner_.listener_.onHeadPose(runner_.first_device_id(), *pose, runner_.pose_context());
}

TrackingRunner::FrameLoop::Outcome TrackingRunner::FrameLoop::evaluate(const FrameInfo& info, const Frame& frame) {
  Outcome outcome{.info = info, .image = frame->image(), .results = {}};
  const auto mode = hand_tracker_.get_frame_subtraction_mode();
  if (mode == HandTracker::SingleFrames) {
    frame_set_.reset();
    if (low_power_.skips_frame(Clock::now())) return outcome;
  } else {
    evaluate_set(outcome, frame);
  }
  if (mode == HandTracker::SubtractionSets) {
    if (frame_set_.lit()) outcome.image = frame_set_.lit()->image();
  } else if (!frame->is_dark()) {
    evaluate_single(outcome, frame);
  }
  return outcome;
}

void TrackingRunner::FrameLoop::evaluate_set(Outcome& outcome, const Frame& frame) {
  if (frame_set_.is_complete()) frame_set_.shift();  // it was run with the frame before
  frame_set_.offer(frame, outcome.info.timestamp);
  if (!frame_set_.is_complete()) return;
  outcome.info = {.frame_id = outcome.info.frame_id / 2 - 1, .timestamp = frame_set_.lit_timestamp(), .dark = false};
  send_to_viewers(frame_set_.lit()->image());
  outcome.results = hand_tracker_.process(outcome.info, frame_set_.frames(), nullptr);
  low_power_.model_ran(Clock::now());
}

void TrackingRunner::FrameLoop::evaluate_single(Outcome& outcome, const Frame& frame) {
  send_to_viewers(frame->image());
  for (int run = 0; run < low_power_.runs_per_frame(); ++run)
    outcome.results = hand_tracker_.process(outcome.info, {frame}, nullptr);
  low_power_.model_ran(Clock::now());
}

void TrackingRunner::FrameLoop::report(const Outcome& outcome) {
  if (outcome.results.empty()) {
    ++counters_.tracking_process_failure;
    counters_.framerate = 0;
    return;
  }
  const kr::TrackingHands& first = outcome.results.front();
  low_power_.result_came(first, Clock::now());
  counters_.frame_id = static_cast<uint64_t>(first.frame_id);
  ++counters_.processed_frame;
  counters_.framerate = SaturatingCast<uint64_t>(first.frame_rate);
  report_results(outcome);
  if (TelemetryHost* const host = TelemetryHost::GetInstance()) host->GetFrameMetricsSender()->SendFrameMetrics(first);
}

void TrackingRunner::FrameLoop::report_results(const Outcome& outcome) {
  const std::vector<uint32_t> ids = runner_.device_ids();
  const PoseContext context = runner_.pose_context();
  const float frame_rate = runner_.getDeviceFrameRate();
  const int cameras = device_.get_camera_count();
  const cv::Mat image = image_for_clients(outcome, cameras);
  const auto undistortion = image.empty() ? nullptr : undistortion_table(cameras);
  for (size_t i = 0; i < std::min(ids.size(), outcome.results.size()); ++i) {
    runner_.listener_.onTrackingFrame(ids[i], outcome.results[i], context, frame_rate);
    if (!image.empty()) runner_.listener_.onImage(ids[i], outcome.info, image, undistortion, runner_);
  }
}

// The images of one pair of cameras; the pairs take turns. Empty when nothing is to be sent.
cv::Mat TrackingRunner::FrameLoop::image_for_clients(const Outcome& outcome, int cameras) const {
  if (!runner_.images_on_ || cameras == 0 || cameras % 2 != 0) return {};
  const int pairs = cameras / 2;
  const int pair = static_cast<int>(outcome.info.frame_id % pairs);
  const int rows = outcome.image.rows / pairs;
  return outcome.image.rowRange(pair * rows, (pair + 1) * rows);
}

std::shared_ptr<const UndistortionTables> TrackingRunner::FrameLoop::undistortion_table(int cameras) {
  {
    const MutexLock lock(runner_.state_mutex_);
    if (runner_.undistortion_table_) return runner_.undistortion_table_;
  }
  const auto table = GenerateUndistortionTable(device_.get_calibration(), cameras == 2);
  const MutexLock lock(runner_.state_mutex_);
  runner_.undistortion_table_ = table;
  return table;
}

}  // namespace zell
