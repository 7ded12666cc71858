// Who receives the messages and requests of one connection.
#pragma once

#include <cstdint>
#include <unordered_map>
#include <vector>

#include "foundation/threads/Mutex.h"
#include "wire/net/ListenerList.h"

namespace vek::net {

class MessageObserver;

// Any thread may call. The lock is never held while an observer runs.
class MessageHandlers {
 public:
  bool addObserver(uint16_t type, MessageObserver* observer);
  bool removeObserver(uint16_t type, MessageObserver* observer);
  void removeObservers(uint16_t type);
  std::vector<MessageObserver*> observers(uint16_t type) const;
  bool isObserver(uint16_t type, MessageObserver* observer) const;

  void setRequestObserver(uint16_t type, MessageObserver* observer);
  bool removeRequestObserver(uint16_t type);
  MessageObserver* requestObserver(uint16_t type) const;  // null when there is none

 private:
  mutable zell::Mutex mutex_;
  std::unordered_map<uint16_t, ListenerList<MessageObserver>> observers_ ZELL_GUARDED_BY(mutex_);
  std::unordered_map<uint16_t, MessageObserver*> request_observers_ ZELL_GUARDED_BY(mutex_);
};

}  // namespace vek::net
