// The tracking runners, one for each camera device.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <vector>

#include "cameras/device_layer/IDeviceLayer.h"
#include "foundation/events/EventQueue.h"
#include "foundation/threads/Mutex.h"
#include "server/core_layer/ICoreLayer.h"
#include "server/core_layer/RunnerReports.h"
#include "server/core_layer/VirtualDevices.h"
#include "tracking/runner/TrackingRunner.h"

namespace zell {

// Any thread may call. No lock that a look-up needs is held while runners are made, ended or told something.
class RunnerSet {
 public:
  using Runner = std::shared_ptr<TrackingRunner>;
  using MakeRunner = std::function<std::unique_ptr<TrackingRunner>(uint32_t id, std::shared_ptr<CaptureDevice> device)>;

  // The references outlive the set.
  RunnerSet(IDeviceLayer& devices, RunnerReports& reports, EventQueue<CoreEventOut>& core_out, MakeRunner make_runner);
  ~RunnerSet();

  // Makes a runner for every new device and ends those whose device has gone. Then it publishes the list of devices,
  // also when nothing has changed. One device that fails does not keep the others from working.
  void update() ZELL_EXCLUDES(update_mutex_, mutex_);
  // Ends all runners and publishes an empty list.
  void clear() ZELL_EXCLUDES(update_mutex_, mutex_);

  // Null when there is none.
  Runner find(uint32_t device_id) const ZELL_EXCLUDES(mutex_);

  // In multi-model mode each model on a device is a virtual device with an id of its own. The device itself isn't
  // listed then, and its runner stays even without it. Only one device at a time can be in the mode.
  void enable_multi_model_mode(uint32_t device_id, const std::vector<ICoreLayer::MultiModelRequest>& models)
      ZELL_EXCLUDES(switch_mutex_, update_mutex_, mutex_);
  void disable_multi_model_mode() ZELL_EXCLUDES(switch_mutex_, update_mutex_, mutex_);
  // The same as `find`, but a virtual device leads to the runner that serves it.
  Runner find_serving(uint32_t device_id) const ZELL_EXCLUDES(mutex_);

  void start_tracking(uint32_t device_id) ZELL_EXCLUDES(mutex_);
  // A runner that serves several virtual devices goes on until the last of them is stopped.
  void stop_tracking(uint32_t device_id) ZELL_EXCLUDES(mutex_);

 private:
  struct Entry {
    std::shared_ptr<CaptureDevice> device;
    Runner runner;
  };
  using Entries = std::map<uint32_t, Entry>;
  using Devices = std::unordered_map<uint32_t, std::shared_ptr<CaptureDevice>>;

  Entries take_runners_without(const Devices& devices) ZELL_EXCLUDES(mutex_);
  static void end(Entries runners);
  Entries make_runners(const Devices& devices) ZELL_EXCLUDES(mutex_);
  void publish_list(const Devices& devices) ZELL_EXCLUDES(mutex_);
  template <typename Action>
  void attempt(uint32_t device_id, Action action) ZELL_EXCLUDES(mutex_);

  Runner locked_find(uint32_t device_id) const ZELL_REQUIRES(mutex_);
  std::optional<uint32_t> multi_model_source() const ZELL_EXCLUDES(mutex_);
  void switch_to(VirtualDevices devices, TrackingRunner& runner) ZELL_EXCLUDES(update_mutex_, mutex_);

  IDeviceLayer& devices_;
  RunnerReports& reports_;
  EventQueue<CoreEventOut>& core_out_;
  const MakeRunner make_runner_;

  // Taken in this order. Only the last one is ever waited for by look-ups.
  Mutex switch_mutex_;  // held while the models for multi-model mode are built
  Mutex update_mutex_;  // one update at a time, so that the last published list is the newest
  mutable Mutex mutex_;
  Entries runners_ ZELL_GUARDED_BY(mutex_);
  VirtualDevices virtual_devices_ ZELL_GUARDED_BY(mutex_);
};

}  // namespace zell
