/*
 * Hands frames from push_frame through a queue to one writer thread. The queue and the flags are
 * shared under mutex_, while the writing itself happens without the lock. changed_ wakes the
 * writer when there is work and finish when the queue has run empty. Both finish and a failed
 * write clear running_ and drop what is still queued.
 */
#include "cameras/recording/FrameRecorder.h"

#include <chrono>
#include <exception>
#include <iostream>
#include <utility>

namespace kr {

// The thread starts in the last initializer, when the members it uses are ready.
FrameRecorder::FrameRecorder(std::unique_ptr<RecordingFormat>&& format, size_t most_waiting_bytes)
    : most_waiting_bytes_(most_waiting_bytes), format_(std::move(format)), writer_([this] { write_frames(); }) {}

FrameRecorder::~FrameRecorder() {
  finish();
}

bool FrameRecorder::push_frame(RecordingFrame&& frame) {
  const zell::MutexLock lock(mutex_);
  if (!running_ || full_) return false;
  // Estimates the waiting bytes from the new frame's size, without counting that frame itself.
  // With a limit of 100 and frames of 40, two waiting frames give 80 and a third is taken; the
  // next push sees 120 and ends the recording.
  if (queue_.size() * frame.pixels.size() > most_waiting_bytes_) {
    std::cerr << "Recording ended: writing is slower than the camera" << std::endl;
    full_ = true;
    return false;
  }
  queue_.push_back(std::move(frame));
  changed_.notify_all();
  return true;
}

uint64_t FrameRecorder::finish() {
  std::deque<RecordingFrame> unwritten;
  {
    zell::MutexLock lock(mutex_);
    if (!changed_.wait_for(lock, std::chrono::seconds(5), [this]() ZELL_REQUIRES(mutex_) { return queue_.empty(); }))
      std::cerr << "Queue still had " << queue_.size() << " frames" << std::endl;
    running_ = false;
    unwritten.swap(queue_);
    changed_.notify_all();
  }
  // An empty queue does not mean that the last frame is written, so format_ may be touched only
  // after the join. A second call finds the thread already joined.
  if (writer_.joinable()) writer_.join();
  return format_->finish();
}

void FrameRecorder::write_frames() {
  zell::MutexLock lock(mutex_);
  while (true) {
    changed_.wait(lock, [this]() ZELL_REQUIRES(mutex_) { return !running_ || !queue_.empty(); });
    if (!running_) return;
    {
      const RecordingFrame frame = std::move(queue_.front());
      queue_.pop_front();
      lock.unlock();
      if (!write(frame)) break;
    }
    lock.lock();
    changed_.notify_all();
  }
  std::deque<RecordingFrame> unwritten;
  lock.lock();
  running_ = false;
  // Swapped out so that the pixel buffers are freed after the lock is released.
  unwritten.swap(queue_);
  changed_.notify_all();
  lock.unlock();
}

bool FrameRecorder::write(const RecordingFrame& frame) {
  try {
    format_->write_frame(frame);
    return true;
  } catch (const std::exception& error) {
    std::cerr << "Recording ended: " << error.what() << std::endl;
    return false;
  }
}

std::unique_ptr<IFrameRecorder> MakeFrameRecorder(int format, const std::string& path, const RecordingHeader& header,
                                                  const std::string& calibration_path) {
  auto recording = MakeRecordingFormat(format, path, header, calibration_path);
  if (!recording) {
    std::cerr << "Error: Could not create recording format object" << std::endl;
    return nullptr;
  }
  return std::make_unique<FrameRecorder>(std::move(recording));
}

}  // namespace kr
