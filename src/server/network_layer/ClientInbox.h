// What a client has asked for and nobody has done yet.
#pragma once

#include <atomic>
#include <cstddef>
#include <deque>
#include <memory>
#include <optional>
#include <string>

#include "foundation/threads/Mutex.h"
#include "wire/net/DataView.h"

namespace zell {

// The I/O thread adds, the network layer's thread takes. So nothing is parsed where all connections would wait for it,
// and no client can fill the memory: a message counts until its last share in the room is given back, which may be with
// an event that waits elsewhere.
class ClientInbox {
 public:
  // Ample for every request there is. A hostile one costs far more than its size to parse.
  static constexpr size_t kLargestMessage = 32 << 10;
  static constexpr size_t kCapacity = 8 * kLargestMessage;

  enum class Added { kFirst, kBehindOthers, kRefused };
  Added add(const vek::net::DataView& message) ZELL_EXCLUDES(mutex_);

  struct Message {
    std::string bytes;
    std::shared_ptr<const void> room;
  };
  struct Taken {
    Message message;
    bool more;  // whether others wait behind it
  };
  std::optional<Taken> take() ZELL_EXCLUDES(mutex_);
  void clear() ZELL_EXCLUDES(mutex_);

 private:
  const std::shared_ptr<std::atomic<size_t>> occupied_ = std::make_shared<std::atomic<size_t>>(0);
  Mutex mutex_;
  std::deque<Message> messages_ ZELL_GUARDED_BY(mutex_);
};

}  // namespace zell
