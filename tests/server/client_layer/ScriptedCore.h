// Stands for the core layer: notes the commands as short texts and reports what the test tells it to.
#pragma once

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <string>
#include <utility>
#include <vector>

#include "foundation/events/EventQueue.h"
#include "foundation/threads/Mutex.h"
#include "server/core_layer/ICoreLayer.h"

// "configure 3: mode=Hmd images=true", "start 3", "stop 3", "hints 3: a b", "thresholds 3: 0.5 0.25"
class ScriptedCore : public zell::ICoreEvents, private zell::ICoreEventInHandler {
 public:
  // Delivers what the test has put in through report; commands travel the other way, through
  // push_event.
  std::shared_ptr<zell::CoreEventOut> get_next_event(std::chrono::milliseconds timeout) override {
    return reports_.pop(timeout);
  }
  // accept calls back the process overload for the event's own type, within this call. The command
  // is thus noted before push_event returns. The overloads rely on the lock taken here and take
  // none themselves.
  void push_event(std::shared_ptr<zell::CoreEventIn> event) override {
    const zell::MutexLock lock(mutex_);
    event->accept(*this);
  }

  void report(std::shared_ptr<zell::CoreEventOut> event) { reports_.push(std::move(event)); }
  // Hands over the list and leaves an empty one, so a second call returns only the commands pushed
  // since the first.
  std::vector<std::string> take_commands() {
    const zell::MutexLock lock(mutex_);
    return std::exchange(commands_, {});
  }

 private:
  void process(const zell::StartTracking& event) override { note("start {}", event.device_id); }
  void process(const zell::StopTracking& event) override { note("stop {}", event.device_id); }
  void process(const zell::AggregateHintsUpdate& event) override {
    note("hints {}: {}", event.device_id, fmt::join(event.hints, " "));
  }
  void process(const zell::ClassifierThresholdsCoreEvent& event) override {
    note("thresholds {}: {} {}", event.device_id, event.thresholds.init, event.thresholds.kill);
  }
  // Only the fields that are set appear, in the fixed order below. An update of the images alone
  // reads "configure 3: images=true", so a test also sees what was left out.
  void process(const zell::ConfigureTracking& event) override {
    std::string text = fmt::format("configure {}:", event.device_id);
    // Takes any optional whose value fmt can print; mode and orientation go through to_string
    // instead.
    const auto add = [&text](const char* name, const auto& value) {
      if (value) text += fmt::format(" {}={}", name, *value);
    };
    if (event.tracking_mode) text += " mode=" + to_string(*event.tracking_mode);
    if (event.camera_orientation) text += " orientation=" + to_string(*event.camera_orientation);
    add("images", event.images_on);
    // Only the lower edge is noted, so masks that differ elsewhere give the same text.
    if (event.image_mask) text += fmt::format(" mask={}", event.image_mask->lower);
    add("exposure", event.auto_exposure_enabled);
    add("subtraction", event.frame_subtraction);
    add("fps", event.frame_rate);
    add("isp", event.isp_enabled);
    add("paused", event.model_evaluation_paused);
    add("fiducials", event.fiducial_tracking);
    commands_.push_back(text);
  }
  // The format is checked against the arguments while compiling, so a wrong placeholder in a
  // process overload doesn't build.
  template <typename... Arguments>
  void note(fmt::format_string<Arguments...> format, Arguments&&... arguments) {
    commands_.push_back(fmt::format(format, std::forward<Arguments>(arguments)...));
  }

  zell::EventQueue<zell::CoreEventOut> reports_{"core_out"};
  zell::Mutex mutex_;
  // Guarded by mutex_, as commands may be pushed on one thread and taken on another. The reports
  // have their own queue and don't use this mutex.
  std::vector<std::string> commands_;
};

// Fields not set here keep their defaults; tests tell devices apart by id and serial number.
inline zell::DeviceInfo TestDevice(uint32_t id, const std::string& serial_number) {
  zell::DeviceInfo info;
  info.device_id = id;
  info.serial_number = serial_number;
  info.hardware_name = "VRO350";
  return info;
}

// By default a client that is not aware of several devices and has its origin at the device's
// center.
inline zell::ClientConnected TestClient(uint32_t id, bool multi_device_aware = false, bool device_center = true) {
  zell::ClientConnected client(id);
  client.multi_device_aware = multi_device_aware;
  client.device_center_origin = device_center;
  return client;
}

// What a device reports. It stays fresh for an hour, so that a busy machine doesn't lose it.
template <typename CoreEvent>
CoreEvent EventOfDevice(uint32_t id) {
  CoreEvent event;
  event.event.device_id = id;
  // Events without a timestamp compile too, as the field is looked for first. The amount is an
  // hour in nanoseconds.
  if constexpr (requires { event.event.timestamp; }) event.event.timestamp += 3'600'000'000'000;
  return event;
}
