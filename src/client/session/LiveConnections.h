// The connections that exist, by the address that device references carry.
#pragma once

#include <map>
#include <memory>

#include "foundation/threads/Mutex.h"

namespace zell {

class ZellConnection;

// An application may keep a device reference for longer than its connection. Any thread may use it.
class LiveConnections {
 public:
  static LiveConnections& instance();

  void Add(const std::shared_ptr<ZellConnection>& connection);
  void Remove(const ZellConnection* connection);
  std::shared_ptr<ZellConnection> Find(const void* address) const;  // empty when there is none

 private:
  mutable Mutex mutex_;
  std::map<const void*, std::weak_ptr<ZellConnection>> connections_ ZELL_GUARDED_BY(mutex_);
};

}  // namespace zell
