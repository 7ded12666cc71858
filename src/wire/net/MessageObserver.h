// The callback for what arrives on a connection.
#pragma once

#include <cstdint>
#include <memory>

#include "wire/net/DataView.h"

namespace vek::net {

class Connection;

// Called on the connection's I/O thread, or on the executor that the message type is routed to. An exception closes the
// connection.
class MessageObserver {
 public:
  virtual ~MessageObserver() = default;
  virtual void onMessage(const std::shared_ptr<Connection>& /*connection*/, uint16_t /*type*/,
                         const DataView& /*payload*/) {}
  // What is left in `reply` goes back to the peer.
  virtual void onRequest(const std::shared_ptr<Connection>& /*connection*/, uint16_t /*type*/,
                         const DataView& /*request*/, DataBuffer& /*reply*/) {}
};

}  // namespace vek::net
