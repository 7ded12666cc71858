/*
 * Hands every call on to a TrackerImpl, which does the work.
 */
#include "tracking/fiducial/Tracker.h"

#include <utility>

#include "tracking/fiducial/TrackerImpl.h"

namespace kr::fiducial {

Tracker::Tracker(int32_t device_id, Callback callback)
    : impl_(std::make_unique<TrackerImpl>(device_id, std::move(callback))) {}

// Defaulted here because unique_ptr can only delete a TrackerImpl where its full type is known.
Tracker::~Tracker() = default;

int32_t Tracker::device_id() const {
  return impl_->device_id();
}

bool Tracker::is_ready() const {
  return impl_->is_ready();
}

void Tracker::set_camera_index(uint8_t index) {
  impl_->set_camera_index(index);
}

void Tracker::post(std::shared_ptr<EventIn> event) {
  impl_->post(std::move(event));
}

}  // namespace kr::fiducial
