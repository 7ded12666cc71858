#pragma once

#include <atomic>
#include <cstdint>

namespace zell {

// Numbers the devices of all managers, so that no id is ever given twice in one process.
class DeviceIDSource {
 public:
  uint32_t Next() { return next_.fetch_add(1); }

 private:
  std::atomic<uint32_t> next_{1};
};

}  // namespace zell
