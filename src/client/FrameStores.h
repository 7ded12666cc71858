// The latest tracking frames of each device of a session, and any frame between them.
#pragma once

#include "client/ZellDevice.h"
#include "wire/protocol/Message.pb.h"

namespace zell {

class ZellSession;

class FrameStores {
 public:
  // future_limit: microseconds after the newest frame for which frames are still given.
  FrameStores(ZellSession& session, uint32_t future_limit);
  ~FrameStores();

  // On the polling thread: keeps the frame and makes it the session's event.
  void StoreFrame(const Message::Frame& frame);
};

}  // namespace zell
