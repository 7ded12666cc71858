// What the server tells about itself on its control channel.
#pragma once

#include <chrono>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "ZellC.h"
#include "foundation/threads/Mutex.h"

namespace zell {

// The texts of a record for the application, and the record itself. Never changes once it is made.
class ServerStatusHolder {
 public:
  using Device = std::pair<std::string, std::string>;  // serial number, type

  ServerStatusHolder(std::string version, std::vector<Device> devices);
  ServerStatusHolder(const ServerStatusHolder&) = delete;
  ServerStatusHolder& operator=(const ServerStatusHolder&) = delete;

  ZellServerStatus* record() { return &record_; }

 private:
  const std::string version_;
  const std::vector<Device> devices_;
  std::vector<ZellServerStatusDevice> entries_;
  ZellServerStatus record_;
};

// Keeps the records that applications have.
class ServerStatusRegistry {
 public:
  ZellServerStatus* Add(std::unique_ptr<ServerStatusHolder> holder) ZELL_EXCLUDES(mutex_);
  bool Remove(const ZellServerStatus* record) ZELL_EXCLUDES(mutex_);  // false for a record that isn't there

 private:
  Mutex mutex_;
  std::map<const ZellServerStatus*, std::unique_ptr<ServerStatusHolder>> holders_ ZELL_GUARDED_BY(mutex_);
};

// Waits up to `timeout` for each of two answers. Throws when there is no server, or an answer without content.
eZellResult GetZellServerStatus(ServerStatusRegistry& registry, std::chrono::milliseconds timeout,
                                ZellServerStatus** status);

}  // namespace zell
