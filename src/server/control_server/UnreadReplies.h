#pragma once

#include "server/control_server/ControlEndpoint.h"

// A peer that asks without reading the answers is not read from until it has taken them. Belongs to the thread that
// runs the endpoint.
class UnreadReplies {
 public:
  // After every answer.
  void pause_unless_read(const ControlPeer& peer);
  void forget(const connection_hdl& handle) { paused_.erase(handle); }

 private:
  void resume_once_read(const ControlPeer& peer);

  ControlPeerHandles paused_;
};
