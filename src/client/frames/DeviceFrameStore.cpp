/*
 * Keeps a device's recent frames in a map ordered by time, and answers questions about a moment by
 * blending two of them. Add reads a message into a frame, corrects its time and files it. A
 * question takes the mutex, lets FindFrames pick the neighbours and has Interpolate write the
 * blend into the caller's buffer. The neighbours are references into stored frames, so the lock
 * must last until the blend is done.
 */
#include "client/frames/DeviceFrameStore.h"

#include <iterator>
#include <utility>

#include "client/ApiException.h"
#include "client/clocks/ClockArithmetic.h"
#include "client/frames/FrameInterpolation.h"
#include "client/frames/TrackingFrameBuffer.h"
#include "wire/conversions/ZellCProtobuf.h"

namespace zell {
namespace {

void Interpolate(const ZellTrackingEvent& earlier, const ZellTrackingEvent& later, int64_t time,
                 ZellTrackingEvent* buffer, uint64_t size) {
  PrepareTrackingFrame(buffer, size, later.hand_count);
  float factor = 0;
  // Equal times would divide by zero, so the factor stays 0. With frames at 1000 and 2000, time
  // 1250 gives 0.25, and time 2500 gives 1.5, which carries the motion on.
  if (earlier.timestamp != later.timestamp) {
    factor = static_cast<float>(TimeBetween(earlier.timestamp, time)) /
             static_cast<float>(TimeBetween(earlier.timestamp, later.timestamp));
  }
  InterpolateTrackingFrame(earlier, later, *buffer, factor);
}

}  // namespace

void DeviceFrameStore::Frame::Read(const Message::Frame& message) {
  // The resize can move the hands, so the pointer is taken after it, and anew for a reused frame.
  // Both pointers lead into this Frame, which therefore must stay at its address; the map holds it
  // by unique_ptr.
  hands.resize(message.hands_size());
  event.hand_count = message.hands_size();
  event.hands = hands.data();
  event.statistics = &statistics;
  TrackingEvent_FromPB(message, event, message.has_profiling());
}

std::unique_ptr<DeviceFrameStore::Frame> DeviceFrameStore::TakeOldestOfFull() {
  const MutexLock lock(mutex_);
  if (frames_.size() < max_frames) return nullptr;
  return std::move(frames_.extract(frames_.begin()).mapped());
}

ZellTrackingEvent DeviceFrameStore::Add(const Message::Frame& message, const TimestampCorrection& correction) {
  // A full store gives the memory of its oldest frame to the new one.
  std::unique_ptr<Frame> frame = TakeOldestOfFull();
  if (!frame) frame = std::make_unique<Frame>();
  frame->Read(message);
  frame->event.timestamp = correction.Apply(frame->event.timestamp);
  // Copied before the frame moves into the map. Up to here no lock is needed, as no other thread
  // can reach this frame.
  const ZellTrackingEvent event = frame->event;

  const MutexLock lock(mutex_);
  // A second frame with the same corrected time replaces the first.
  frames_.insert_or_assign(event.timestamp, std::move(frame));
  return event;
}

DeviceFrameStore::Neighbours DeviceFrameStore::FindFrames(int64_t time) const {
  if (frames_.empty()) throw api_exception(eZellResult_NoFrameForTime);
  const auto first = frames_.begin();
  const auto last = std::prev(frames_.end());
  if (time < first->first) throw api_exception(eZellResult_FrameTooOld);
  // The order matters: for a time before the last frame the difference would be negative, and huge
  // once unsigned.
  if (time > last->first && static_cast<uint64_t>(TimeBetween(last->first, time)) > future_limit_)
    throw api_exception(eZellResult_NoFrameForTime);

  // Two frames wherever there are two, so that hands can be carried on beyond the last.
  auto later = frames_.lower_bound(time);
  // With frames at 10, 20 and 30, time 10 gives the pair 10 and 20, time 25 gives 20 and 30, and
  // times 30 and 35 both give 20 and 30. Time 20 gives frame 20 twice, as does a store with a
  // single frame for its own.
  if (later == first && first != last) ++later;
  if (later == frames_.end()) later = last;
  auto earlier = time >= last->first ? last : frames_.upper_bound(time);
  if (earlier != first) --earlier;
  return {earlier->second->event, later->second->event};
}

uint64_t DeviceFrameStore::GetFrameSize(int64_t time) const {
  const MutexLock lock(mutex_);
  return TrackingFrameSize(FindFrames(time).later.hand_count);
}

void DeviceFrameStore::InterpolateFrame(int64_t time, ZellTrackingEvent* buffer, uint64_t size) const {
  const MutexLock lock(mutex_);
  const auto [earlier, later] = FindFrames(time);
  Interpolate(earlier, later, time, buffer, size);
}

void DeviceFrameStore::InterpolateFrameFromTime(int64_t target, int64_t source, ZellTrackingEvent* buffer,
                                                uint64_t size) const {
  const MutexLock lock(mutex_);
  const Neighbours at_target = FindFrames(target);
  const Neighbours at_source = FindFrames(source);
  // With frames at 10, 20 and 30, source 15 and target 25 blend frame 10 with frame 30 at a factor
  // of 0.75. Both lookups share one lock, so no frame can come or go between them.
  Interpolate(at_source.earlier, at_target.later, target, buffer, size);
}

}  // namespace zell
