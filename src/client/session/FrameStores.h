// The latest tracking frames of each device of a session, and any frame between them.
#pragma once

#include <cstdint>
#include <map>
#include <memory>

#include "client/frames/DeviceFrameStore.h"
#include "client/session/ZellDevice.h"
#include "foundation/threads/Mutex.h"

namespace zell {

class ZellSession;

// Any thread asks for frames, with the results of DeviceFrameStore. No device means the primary one.
class FrameStores {
 public:
  // future_limit: microseconds after the newest frame for which frames are still given.
  FrameStores(ZellSession& session, uint32_t future_limit) : session_(session), future_limit_(future_limit) {}

  // On the polling thread: keeps the frame and makes it the session's event.
  void StoreFrame(const Message::Frame& frame) ZELL_EXCLUDES(mutex_);
  void Remove(uint32_t device_id) ZELL_EXCLUDES(mutex_);

  uint64_t GetFrameSize(const ZellDevice* device, int64_t time) const { return Find(device)->GetFrameSize(time); }
  void InterpolateFrame(const ZellDevice* device, int64_t time, ZellTrackingEvent* buffer, uint64_t size) const {
    Find(device)->InterpolateFrame(time, buffer, size);
  }
  void InterpolateFrameFromTime(const ZellDevice* device, int64_t target, int64_t source, ZellTrackingEvent* buffer,
                                uint64_t size) const {
    Find(device)->InterpolateFrameFromTime(target, source, buffer, size);
  }

 private:
  // A store lives as long as somebody reads it, also when its device is removed meanwhile.
  std::shared_ptr<const DeviceFrameStore> Find(const ZellDevice* device) const ZELL_EXCLUDES(mutex_);

  ZellSession& session_;
  const uint32_t future_limit_;
  mutable Mutex mutex_;
  std::map<uint32_t, std::shared_ptr<DeviceFrameStore>> stores_ ZELL_GUARDED_BY(mutex_);  // by device id
};

}  // namespace zell
