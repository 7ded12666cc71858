// The mapped points that the server keeps up to date.
#pragma once

#include "ZellC.h"
#include "wire/protocol/Message.pb.h"

namespace zell {

class TimestampCorrection;

class PointMappingStore {
 public:
  // Takes over a change. False when the message holds no valid points: then only the points it removes are gone, and
  // there is no event. Else fills in the event.
  bool Update(const Message::PointMapping& change, const TimestampCorrection& clock, ZellPointMappingChangeEvent& event);

  eZellResult GetPointMappingSize(uint64_t* size) const;
  eZellResult GetPointMapping(ZellPointMapping* mapping, uint64_t* size) const;
};

}  // namespace zell
