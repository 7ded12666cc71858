/*
 * Queues a client's unparsed messages in order of arrival and charges each to a byte count. The
 * charge hangs on the message's room, not on its place in the queue, so take alone gives nothing
 * back.
 */
#include "server/network_layer/ClientInbox.h"

#include <utility>

namespace zell {

namespace {
constexpr size_t overhead = 200;  // of the smallest message and of the event made from it
}

ClientInbox::Added ClientInbox::add(const vek::net::DataView& message) {
  const size_t size = message.size + overhead;
  // Of messages with 32768 bytes, each counted as 32968, seven fit into the 262144 and an eighth
  // would make 263744. Check and addition may be separate steps because one thread adds and the
  // others only subtract.
  if (*occupied_ + size > kCapacity) return Added::kRefused;
  *occupied_ += size;
  // A shared_ptr runs its deleter even for a null pointer. The captured counter stays alive for
  // shares that outlast the inbox.
  std::shared_ptr<const void> room(nullptr, [occupied = occupied_, size](const void*) { *occupied -= size; });
  const MutexLock lock(mutex_);
  messages_.push_back({{reinterpret_cast<const char*>(message.data), message.size}, std::move(room)});
  return messages_.size() == 1 ? Added::kFirst : Added::kBehindOthers;
}

std::optional<ClientInbox::Taken> ClientInbox::take() {
  const MutexLock lock(mutex_);
  if (messages_.empty()) return std::nullopt;
  Taken taken{std::move(messages_.front()), messages_.size() > 1};
  messages_.pop_front();
  return taken;
}

void ClientInbox::clear() {
  const MutexLock lock(mutex_);
  messages_.clear();
}

}  // namespace zell
