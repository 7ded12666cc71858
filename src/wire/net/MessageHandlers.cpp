/*
 * Keeps the observers of each message type and the one request observer of each type, all under
 * one lock. Lookups return copies or plain pointers, so the caller can run an observer after the
 * lock is released, and an observer may change the registrations from inside its callback.
 */
#include "wire/net/MessageHandlers.h"

namespace vek::net {

bool MessageHandlers::addObserver(uint16_t type, MessageObserver* observer) {
  const zell::MutexLock lock(mutex_);
  return observers_[type].add(observer);
}

bool MessageHandlers::removeObserver(uint16_t type, MessageObserver* observer) {
  const zell::MutexLock lock(mutex_);
  const auto found = observers_.find(type);
  return found != observers_.end() && found->second.remove(observer);
}

void MessageHandlers::removeObservers(uint16_t type) {
  const zell::MutexLock lock(mutex_);
  // A delivery under way skips the observers it has not reached, since isObserver then answers
  // false.
  observers_.erase(type);
}

std::vector<MessageObserver*> MessageHandlers::observers(uint16_t type) const {
  const zell::MutexLock lock(mutex_);
  const auto found = observers_.find(type);
  return found != observers_.end() ? found->second.all() : std::vector<MessageObserver*>();
}

bool MessageHandlers::isObserver(uint16_t type, MessageObserver* observer) const {
  const zell::MutexLock lock(mutex_);
  const auto found = observers_.find(type);
  return found != observers_.end() && found->second.contains(observer);
}

void MessageHandlers::setRequestObserver(uint16_t type, MessageObserver* observer) {
  const zell::MutexLock lock(mutex_);
  // Replaces an earlier observer of the type without telling the caller.
  request_observers_[type] = observer;
}

bool MessageHandlers::removeRequestObserver(uint16_t type) {
  const zell::MutexLock lock(mutex_);
  return request_observers_.erase(type) > 0;
}

MessageObserver* MessageHandlers::requestObserver(uint16_t type) const {
  const zell::MutexLock lock(mutex_);
  const auto found = request_observers_.find(type);
  return found != request_observers_.end() ? found->second : nullptr;
}

}  // namespace vek::net
