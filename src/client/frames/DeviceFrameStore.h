// The latest tracking frames of one device, and where its hands were between them.
#pragma once

#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <vector>

#include "client/clocks/TimestampCorrection.h"
#include "data/ZellRecords.h"
#include "foundation/threads/Mutex.h"
#include "wire/protocol/Message.pb.h"

namespace zell {

// The polling thread adds frames, any thread asks for them. Times are microseconds of this process's clock. Questions
// throw an api_exception: NoFrameForTime, FrameTooOld or BufferTooSmall.
class DeviceFrameStore {
 public:
  static constexpr size_t max_frames = 100;

  // The hands are carried on for `future_limit` microseconds after the newest frame.
  explicit DeviceFrameStore(uint32_t future_limit) : future_limit_(future_limit) {}

  // Returns the header of the stored frame. The hands it points to stay until the next call.
  ZellTrackingEvent Add(const Message::Frame& message, const TimestampCorrection& correction) ZELL_EXCLUDES(mutex_);

  // What the buffer of the same moment needs.
  uint64_t GetFrameSize(int64_t time) const ZELL_EXCLUDES(mutex_);

  // Writes the frame's header and its hands right behind it. Nothing is written when the call fails.
  void InterpolateFrame(int64_t time, ZellTrackingEvent* buffer, uint64_t size) const ZELL_EXCLUDES(mutex_);
  // The hands of the source time's frame, carried to the target time.
  void InterpolateFrameFromTime(int64_t target, int64_t source, ZellTrackingEvent* buffer, uint64_t size) const
      ZELL_EXCLUDES(mutex_);

 private:
  struct Frame {
    ZellTrackingEvent event{};
    ZellFrameStatistics statistics{};
    std::vector<ZellHand> hands;

    void Read(const Message::Frame& message);
  };
  struct Neighbours {
    const ZellTrackingEvent& earlier;
    const ZellTrackingEvent& later;
  };

  std::unique_ptr<Frame> TakeOldestOfFull() ZELL_EXCLUDES(mutex_);
  Neighbours FindFrames(int64_t time) const ZELL_REQUIRES(mutex_);

  const uint32_t future_limit_;
  mutable Mutex mutex_;
  std::map<int64_t, std::unique_ptr<Frame>> frames_ ZELL_GUARDED_BY(mutex_);  // by time
};

}  // namespace zell
