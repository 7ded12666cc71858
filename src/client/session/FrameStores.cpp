#include "client/session/FrameStores.h"

#include "client/ApiException.h"
#include "client/session/ZellSession.h"

namespace zell {

void FrameStores::StoreFrame(const Message::Frame& frame) {
  const uint32_t device_id = session_.event().device_id;
  if (device_id == 0) return;
  std::shared_ptr<DeviceFrameStore> store;
  {
    const MutexLock lock(mutex_);
    std::shared_ptr<DeviceFrameStore>& known = stores_[device_id];
    if (!known) known = std::make_shared<DeviceFrameStore>(future_limit_);
    store = known;
  }
  session_.event().Set(eZellEventType_Tracking, store->Add(frame, session_.clock()));
  session_.devices().HandleFrame(frame, device_id);
}

void FrameStores::Remove(uint32_t device_id) {
  const MutexLock lock(mutex_);
  stores_.erase(device_id);
}

std::shared_ptr<const DeviceFrameStore> FrameStores::Find(const ZellDevice* device) const {
  const uint32_t id = session_.devices().GetIdOrPrimary(device);
  const MutexLock lock(mutex_);
  const auto found = stores_.find(id);
  if (found == stores_.end()) throw api_exception(eZellResult_NoFrameForTime);
  return found->second;
}

}  // namespace zell
