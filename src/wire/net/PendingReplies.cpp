/*
 * Keeps the promise of each waiting request in the slot of its id. Taking it out happens under the
 * lock, so one thread alone gets to complete it.
 */
#include "wire/net/PendingReplies.h"

#include <utility>

namespace vek::net {

bool PendingReplies::add(uint8_t id, const Reply& reply) {
  const zell::MutexLock lock(mutex_);
  if (slots_.at(id)) return false;
  slots_[id] = reply;
  return true;
}

bool PendingReplies::remove(uint8_t id, const Reply& reply) {
  const zell::MutexLock lock(mutex_);
  if (slots_.at(id) != reply) return false;
  slots_[id] = nullptr;
  return true;
}

PendingReplies::Reply PendingReplies::take(uint8_t id) {
  const zell::MutexLock lock(mutex_);
  return std::exchange(slots_.at(id), nullptr);
}

void PendingReplies::failAll() {
  for (uint8_t id = 0; id < kIds; ++id) {
    // take releases the lock before set_value wakes the waiter.
    if (const Reply reply = take(id)) reply->set_value({});
  }
}

}  // namespace vek::net
