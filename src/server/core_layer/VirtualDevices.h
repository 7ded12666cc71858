// The devices that stand for one camera in multi-model mode.
#pragma once

#include <cstdint>
#include <optional>
#include <set>
#include <utility>
#include <vector>

#include "tracking/runner/TrackingRunner.h"

namespace zell {

// One for each model that runs on the camera; none outside the mode. The owner locks.
class VirtualDevices {
 public:
  using Entry = TrackingRunner::MultiModelEntry;

  VirtualDevices() = default;
  explicit VirtualDevices(std::vector<Entry> entries) : entries_(std::move(entries)) {}  // all of one camera

  const std::vector<Entry>& entries() const { return entries_; }
  std::optional<uint32_t> source() const;      // the camera
  uint32_t serving(uint32_t device_id) const;  // the camera for one of these devices; any other serves itself

  // The camera works from the first start of one of its devices until none needs it any more.
  void start(uint32_t device_id);
  bool stop(uint32_t device_id);  // false while others need the camera

 private:
  bool contains(uint32_t device_id) const;

  std::vector<Entry> entries_;
  std::set<uint32_t> started_;
};

}  // namespace zell
