// Tells the network layer's thread which client has sent something.
#pragma once

#include <cstdint>

#include "foundation/events/EventQueue.h"

namespace kr {

struct NetworkLayerEvent : zell::Event {
  explicit NetworkLayerEvent(uint32_t client) : client_id(client) {}
  uint32_t client_id;
};

}  // namespace kr

namespace zell {

using NetworkQueue = EventQueue<kr::NetworkLayerEvent>;

}  // namespace zell
