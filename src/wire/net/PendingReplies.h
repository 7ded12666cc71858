// The requests of one connection that wait for their reply.
#pragma once

#include <array>
#include <future>
#include <memory>

#include "foundation/threads/Mutex.h"
#include "wire/net/DataView.h"

namespace vek::net {

// One slot for each request id (1 to 127). A waiting request leaves its slot exactly once: whoever takes it out answers
// it. Any thread may call.
class PendingReplies {
 public:
  using Reply = std::shared_ptr<std::promise<DataBuffer>>;

  bool add(uint8_t id, const Reply& reply);     // false when an earlier request still holds the id
  bool remove(uint8_t id, const Reply& reply);  // false when the slot no longer holds this very request
  Reply take(uint8_t id);                       // null when nobody waits
  void failAll();                               // answers every request with an empty buffer

 private:
  static constexpr uint8_t kIds = 128;

  zell::Mutex mutex_;
  std::array<Reply, kIds> slots_ ZELL_GUARDED_BY(mutex_);
};

}  // namespace vek::net
