/*
 * Maps the ids of the models to their one source device and remembers which of them are started.
 * Without entries, ids stand for themselves.
 */
#include "server/core_layer/VirtualDevices.h"

#include <algorithm>

namespace zell {

std::optional<uint32_t> VirtualDevices::source() const {
  return entries_.empty() ? std::nullopt : std::optional(entries_.front().source_device_id);
}

uint32_t VirtualDevices::serving(uint32_t device_id) const {
  // The source can be dereferenced because a contained id means there are entries.
  return contains(device_id) ? *source() : device_id;
}

void VirtualDevices::start(uint32_t device_id) {
  if (contains(device_id)) started_.insert(device_id);
}

bool VirtualDevices::stop(uint32_t device_id) {
  started_.erase(device_id);
  // With 8 and 9 started, stopping 8 gives false and then 9 true.
  return !contains(device_id) || started_.empty();
}

bool VirtualDevices::contains(uint32_t device_id) const {
  return std::any_of(entries_.begin(), entries_.end(),
                     [device_id](const Entry& entry) { return entry.device_id == device_id; });
}

}  // namespace zell
