#include "client/session/LiveConnections.h"

namespace zell {

LiveConnections& LiveConnections::instance() {
  static auto& connections = *new LiveConnections;  // applications may end connections while the process exits
  return connections;
}

void LiveConnections::Add(const std::shared_ptr<ZellConnection>& connection) {
  const MutexLock lock(mutex_);
  connections_[connection.get()] = connection;
}

void LiveConnections::Remove(const ZellConnection* connection) {
  const MutexLock lock(mutex_);
  connections_.erase(connection);
}

std::shared_ptr<ZellConnection> LiveConnections::Find(const void* address) const {
  const MutexLock lock(mutex_);
  const auto found = connections_.find(address);
  return found == connections_.end() ? nullptr : found->second.lock();
}

}  // namespace zell
