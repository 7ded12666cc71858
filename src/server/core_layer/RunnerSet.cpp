/*
 * Keeps one tracking runner for each device that the device layer lists, and publishes the list of
 * them to the client layer. An update takes out the runners whose device has gone, ends them,
 * makes the missing ones, publishes the list and starts the new runners, in that order. Look-ups
 * and changes hold mutex_ briefly, while slow work is done on entries taken out or copied
 * beforehand. In multi-model mode several virtual ids lead to one source runner, and the list
 * shows the models in its place.
 */
#include "server/core_layer/RunnerSet.h"

#include <algorithm>
#include <exception>
#include <iterator>
#include <optional>
#include <stdexcept>
#include <utility>

#include "data/ProductIds.h"
#include "foundation/log/Logger.h"
#include "server/core_layer/ICoreLayer.h"
#include "tracking/runner/Listener.h"
#include "tracking/runner/Messages.h"

namespace zell {
namespace {

using tracking_runner::ControlMessage;
using tracking_runner::MessageType;

// Gives 0 for a model that isn't in the table. The names must match exactly.
uint32_t ProductIdOf(const std::string& hardware_name) {
  static const std::map<std::string, uint32_t> ids{{"QTC", kQtcProductId},
                                                   {"VRO350", kVro350ProductId},
                                                   {"Ostra", kOstraProductId},
                                                   {"Quintar Controller 2", kQuintarController2ProductId}};
  const auto found = ids.find(hardware_name);
  return found == ids.end() ? 0 : found->second;
}

DeviceInfo Describe(uint32_t id, const TrackingRunner& runner, const CaptureDevice& device,
                    const RunnerReports& reports) {
  const TrackingRunner::DeviceDescription& description = runner.device();
  // Taken once, so that the calibration, the mode and the transforms in the description belong to
  // the same moment.
  const TrackingRunner::PoseContext context = runner.pose_context();
  DeviceInfo info;
  info.serial_number = description.serial;
  info.hardware_name = description.model;
  info.firmware_version = description.firmware;
  info.device_id = id;
  info.tracking = runner.is_tracking();
  info.product_id = ProductIdOf(description.model);
  info.calibration = context.calibration;
  info.baseline_um = info.calibration ? info.calibration->get_baseline_um() : 0;
  info.camera_orientation = runner.camera_orientation();
  info.tracking_mode = context.tracking_mode;
  info.has_device_transform = device.has_device_transform();
  info.has_custom_device_transform = device.has_custom_device_transform();
  info.device_transform_configurable = device.is_device_transform_configurable();
  info.transforms = reports.transforms(context);
  info.camera_count = description.camera_count;
  info.image_width = description.resolution.width;
  info.image_height = description.resolution.height;
  info.usb_speed = description.usb_speed.value_or(0);
  return info;
}

// Works on a copy of the source's description and replaces what tells the models apart. A model
// "m" with bone length correction on a "QTC" becomes "Virtual QTC" with the serial number
// "m|bone_length_correction"; calibration, transforms and image size stay those of the source.
DeviceInfo DescribeVirtual(DeviceInfo info, const TrackingRunner::MultiModelEntry& model) {
  info.serial_number = VirtualSerialNumber(model.archive_name, model.bone_length_correction);
  info.hardware_name = "Virtual " + info.hardware_name;
  info.device_id = model.device_id;
  return info;
}

std::invalid_argument NoSuchDevice(uint32_t id) {
  return std::invalid_argument(fmt::format("No such device: {}", id));
}

}  // namespace

RunnerSet::RunnerSet(IDeviceLayer& devices, RunnerReports& reports, EventQueue<CoreEventOut>& core_out,
                     MakeRunner make_runner)
    : devices_(devices), reports_(reports), core_out_(core_out), make_runner_(std::move(make_runner)) {}

RunnerSet::~RunnerSet() {
  // Takes no lock, so no other thread may still be using the set. Unlike clear, it publishes
  // nothing.
  end(std::move(runners_));
}

// ---- The set follows the devices ----

void RunnerSet::update() {
  const MutexLock one_update(update_mutex_);
  const Devices devices = devices_.GetDevices();
  Entries gone = take_runners_without(devices);
  // An id that was taken out and is still in the device list now belongs to another device object.
  // If id 7 has changed its object, clients first get a list without 7 and then one with it.
  const bool some_came_back =
      std::any_of(gone.begin(), gone.end(), [&devices](const auto& entry) { return devices.contains(entry.first); });
  end(std::move(gone));
  // Missing from one list, they are configured and started again when the next one has them.
  if (some_came_back) publish_list(devices);
  const Entries added = make_runners(devices);
  publish_list(devices);
  // Its first report must not come before the list that names its device.
  for (const auto& [id, entry] : added) attempt(id, [&entry = entry] { entry.runner->start(); });
}

void RunnerSet::clear() {
  const MutexLock one_update(update_mutex_);
  Entries all;
  {
    const MutexLock lock(mutex_);
    // Emptied under the lock but ended after it, since ending waits for the runners and look-ups
    // must not. From here on a look-up finds nothing.
    all.swap(runners_);
    virtual_devices_ = {};
  }
  reports_.set_multi_model_mode(false);
  end(std::move(all));
  core_out_.push(std::make_shared<CoreDeviceList>());
}

// A device that came back under its old id is another one.
RunnerSet::Entries RunnerSet::take_runners_without(const Devices& devices) {
  Entries gone;
  const MutexLock lock(mutex_);
  for (auto entry = runners_.begin(); entry != runners_.end();) {
    const auto device = devices.find(entry->first);
    const bool is_there = device != devices.end() && device->second == entry->second.device;
    // Fetched before the extraction, after which this iterator no longer leads on through the map.
    const auto next = std::next(entry);
    // The source of multi-model mode keeps its runner even when its device is gone or replaced,
    // because the virtual ids still lead to it.
    if (!is_there && virtual_devices_.source() != entry->first) gone.insert(runners_.extract(entry));
    entry = next;
  }
  return gone;
}

// Each runner may be waiting for a frame, so they all hear of it before the first one is waited for. Others may still
// hold one, but its last report must not come after the first one of the next runner with the same id.
void RunnerSet::end(Entries runners) {
  for (const auto& [id, entry] : runners)
    entry.runner->postMessage(std::make_shared<ControlMessage<MessageType::Exit>>());
  for (const auto& [id, entry] : runners) entry.runner->end();
}

RunnerSet::Entries RunnerSet::make_runners(const Devices& devices) {
  Entries added;
  for (const auto& [id, device] : devices) {
    // Skips empty devices and those that have a runner already. The look-up and the later
    // insertion are two separate locks; the update mutex held by the caller keeps a second runner
    // from being made in between.
    if (!device || find(id)) continue;
    attempt(id, [&, id = id, &device = device] {
      const Runner runner = make_runner_(id, device);
      // Posted before the runner is put into the map, so a client's Start can only come after this
      // Stop and isn't undone by it.
      runner->postMessage(std::make_shared<ControlMessage<MessageType::Stop>>());
      added[id] = {device, runner};
      const MutexLock lock(mutex_);
      runners_[id] = {device, runner};
    });
  }
  return added;
}

void RunnerSet::publish_list(const Devices& devices) {
  Entries runners;
  VirtualDevices virtual_devices;
  {
    const MutexLock lock(mutex_);
    // The copies hold shared pointers, so the runners stay alive while they are described without
    // the lock.
    runners = runners_;
    virtual_devices = virtual_devices_;
  }
  auto list = std::make_shared<CoreDeviceList>();
  for (const auto& [id, entry] : runners) {
    // The source of multi-model mode may be here without its device. Its models are then left out
    // of the list as well.
    if (!devices.contains(id)) continue;
    attempt(id, [&, id = id, &entry = entry] {
      const DeviceInfo info = Describe(id, *entry.runner, *entry.device, reports_);
      // With device 3 as the source of models 8 and 9, the list has 8 and 9 but not 3.
      if (virtual_devices.source() != id) {
        list->devices.push_back(info);
      } else {
        for (const auto& model : virtual_devices.entries()) list->devices.push_back(DescribeVirtual(info, model));
      }
    });
  }
  core_out_.push(std::move(list));
}

// Does something with one device. When that fails, the device has no runner until the next update.
template <typename Action>
void RunnerSet::attempt(uint32_t device_id, Action action) try {
  action();
} catch (const std::exception& error) {
  ZELL_LOG(console, error, "Tracking runner of device {} failed: {}", device_id, error.what());
  Entries failed;
  {
    const MutexLock lock(mutex_);
    // When making the runner failed, there is no entry yet and nothing is ended. Otherwise the
    // entry leaves the map under the lock and is ended without it.
    if (const auto entry = runners_.find(device_id); entry != runners_.end()) failed.insert(runners_.extract(entry));
  }
  end(std::move(failed));
}

RunnerSet::Runner RunnerSet::find(uint32_t device_id) const {
  const MutexLock lock(mutex_);
  return locked_find(device_id);
}

RunnerSet::Runner RunnerSet::locked_find(uint32_t device_id) const {
  const auto found = runners_.find(device_id);
  return found == runners_.end() ? nullptr : found->second.runner;
}

// ---- Several models on one device ----

RunnerSet::Runner RunnerSet::find_serving(uint32_t device_id) const {
  const MutexLock lock(mutex_);
  // Translating the id and finding the runner happen under one lock, so the mode can't change in
  // between.
  return locked_find(virtual_devices_.serving(device_id));
}

void RunnerSet::start_tracking(uint32_t device_id) {
  {
    const MutexLock lock(mutex_);
    // Changes nothing for the id of a real device, whose Start goes straight to its own runner.
    virtual_devices_.start(device_id);
  }
  if (const Runner runner = find_serving(device_id))
    runner->postMessage(std::make_shared<ControlMessage<MessageType::Start>>());
}

void RunnerSet::stop_tracking(uint32_t device_id) {
  {
    const MutexLock lock(mutex_);
    // Returns while another virtual device still needs the shared runner. For a real device this
    // never holds the Stop back.
    if (!virtual_devices_.stop(device_id)) return;
  }
  if (const Runner runner = find_serving(device_id))
    runner->postMessage(std::make_shared<ControlMessage<MessageType::Stop>>());
}

void RunnerSet::enable_multi_model_mode(uint32_t device_id, const std::vector<ICoreLayer::MultiModelRequest>& models) {
  // Held to the end, so that two requests can't both find the mode off and switch it on.
  const MutexLock one_switch(switch_mutex_);
  if (multi_model_source()) throw std::runtime_error("Multi-model mode already active");
  if (models.size() < 2) throw std::runtime_error("More than one model required for multi-model mode");
  const Runner runner = find(device_id);
  if (!runner) throw NoSuchDevice(device_id);

  std::vector<TrackingRunner::MultiModelEntry> entries;
  for (const auto& model : models)
    entries.push_back({devices_.NextDeviceId(), device_id, model.model_name, model.bone_length_correction});
  // Comes before the switch: if it throws, the set still lists the device as before. Look-ups go
  // on meanwhile, as mutex_ isn't held.
  runner->enableMultiModelMode(entries);
  switch_to(VirtualDevices(std::move(entries)), *runner);
}

void RunnerSet::disable_multi_model_mode() {
  const MutexLock one_switch(switch_mutex_);
  const auto source = multi_model_source();
  if (!source) throw std::runtime_error("Multi-model model is not active");
  const Runner runner = find(*source);
  if (!runner)
    throw std::runtime_error(
        "Something's gone horribly wrong. Can't disable multi-model. You should restart the service");
  runner->disableMultiModelMode();
  // An empty set of virtual devices is what "mode off" means here, so the next list shows the real
  // device again.
  switch_to({}, *runner);
}

std::optional<uint32_t> RunnerSet::multi_model_source() const {
  const MutexLock lock(mutex_);
  return virtual_devices_.source();
}

void RunnerSet::switch_to(VirtualDevices devices, TrackingRunner& runner) {
  // Nobody has asked for the devices that will be listed now, and nobody can stop those that were.
  runner.postMessage(std::make_shared<ControlMessage<MessageType::Stop>>());
  // Read before the devices are moved from below; it is empty when the mode ends.
  const auto source = devices.source();
  {
    const MutexLock lock(mutex_);
    // Until the next line an update may still take this runner out; afterwards it is kept as the
    // source. Check and change therefore share one lock.
    if (source && !locked_find(*source)) throw NoSuchDevice(*source);  // gone while the models were built
    virtual_devices_ = std::move(devices);
  }
  reports_.set_multi_model_mode(source.has_value());
  update();  // now: clients start a device anew only after a list without it, and the mode may end at once
}

}  // namespace zell
