// The mapped points that the server keeps up to date.
#pragma once

#include <cstdint>
#include <map>

#include "ZellC.h"
#include "foundation/threads/Mutex.h"
#include "wire/protocol/Message.pb.h"

namespace zell {

class TimestampCorrection;

// The polling thread updates it, any thread reads it.
class PointMappingStore {
 public:
  // Takes over a change. False when the message holds no valid points: then only the points it removes are gone, and
  // there is no event. Else fills in the event.
  bool Update(const Message::PointMapping& change, const TimestampCorrection& clock, ZellPointMappingChangeEvent& event)
      ZELL_EXCLUDES(mutex_);

  // As the exported functions of these names.
  eZellResult GetPointMappingSize(uint64_t* size) const ZELL_EXCLUDES(mutex_);
  eZellResult GetPointMapping(ZellPointMapping* mapping, uint64_t* size) const ZELL_EXCLUDES(mutex_);

 private:
  mutable Mutex mutex_;
  int64_t frame_id_ ZELL_GUARDED_BY(mutex_) = -1;  // until the first valid points
  int64_t timestamp_ ZELL_GUARDED_BY(mutex_) = 0;
  std::map<uint32_t, ZellVector> points_ ZELL_GUARDED_BY(mutex_);  // by id
};

}  // namespace zell
