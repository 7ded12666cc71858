/*
 * Carries client requests to the registry and device reports to the broadcaster on one worker
 * thread, while other threads read and change settings through the control methods. Both sides
 * meet in the registry, so `mutex_` is held for each event and each look at the devices. A setter
 * whose value is kept stores it in `config_`, waits for the write to end, and only then takes
 * `mutex_` to tell the devices, so a slow disk doesn't hold up the worker. Events flow only
 * between `start` and `stop`; the control methods don't depend on the worker.
 */
#include "server/client_layer/ClientLayer.h"

#include <cstdlib>
#include <exception>
#include <typeinfo>
#include <utility>

#include "foundation/log/Logger.h"

namespace zell {
namespace {

// Also bounds how late the worker notices other things: a request pushed just after it found
// `client_in_` empty, or a call to `stop`, may wait about 50 ms for the devices' turn to end.
constexpr std::chrono::milliseconds kLongestWait{50};
// The failure that reaches this count ends the process, so two in a row are survived and the third
// is not.
constexpr int kMostFailures = 3;

}  // namespace

// The registry and the broadcaster get references to `config_` and `client_out_`, so the header
// must go on declaring those two first.
ClientLayer::ClientLayer(ICoreEvents& core, std::filesystem::path settings)
    : core_(core),
      config_(std::move(settings)),
      registry_(config_, core, client_out_),
      broadcaster_(config_, registry_, client_out_) {}

// `worker_thread_` is the last member and so is destroyed first: its destructor requests a stop
// and joins, while the queues, the registry and the mutex that the worker uses still exist.
ClientLayer::~ClientLayer() = default;

void ClientLayer::start() {
  worker_thread_ = std::jthread([this](const std::stop_token& stop) { worker(stop); });
}

// Assigning an empty jthread requests a stop and joins the old thread, so this returns after the
// worker's current turn. The worker itself must not call it, as it would wait for its own end.
void ClientLayer::stop() {
  worker_thread_ = {};
}

std::shared_ptr<ClientEventOut> ClientLayer::get_next_event(std::chrono::milliseconds timeout) {
  return client_out_.pop(timeout);
}

// Only queues the event; the handling, and any failure in it, happens later on the worker.
void ClientLayer::push_event(std::shared_ptr<ClientEventIn> event) {
  client_in_.push(std::move(event));
}

// ---- The worker ----

// Takes turns between clients and devices, so that neither can keep the other waiting. Only when no client has asked
// for anything does it wait for the devices.
void ClientLayer::worker(const std::stop_token& stop) {
  while (!stop.stop_requested()) {
    const auto request = client_in_.pop({});
    if (request) handle(*request);
    // After a request the wait is zero, so a run of requests is worked off without pauses, yet a
    // waiting report still gets its turn after each one.
    const auto report = core_.get_next_event(request ? std::chrono::milliseconds{} : kLongestWait);
    if (report) handle(*report);
    if (!request && !report)
      ZELL_LOG(console, trace, "ClientLayer did not receive a core event in {}ms", kLongestWait.count());
  }
}

void ClientLayer::dispatch(const ClientEventIn& event) {
  event.accept(registry_);
}

void ClientLayer::dispatch(const CoreEventOut& event) {
  event.accept(broadcaster_);
}

// One event that fails is an accident; several in a row mean that nothing works any more.
template <typename Event>
void ClientLayer::handle(const Event& event) try {
  // The lock belongs to the try block, so it is released before the catch block runs, and logging
  // doesn't hold up control requests. `failures_` needs no lock because only the worker touches
  // it.
  const MutexLock lock(mutex_);
  dispatch(event);
  // Requests and reports share the count: fail, fail, success, fail leaves it at 1. An event that
  // failed is not tried again.
  failures_ = 0;
} catch (const std::exception& error) {
  // Looks at the object behind the reference, so the log names the concrete event, such as
  // `PauseUpdate`, rather than `ClientEventIn`.
  const char* type = typeid(event).name();
  if (++failures_ == kMostFailures) {
    ZELL_LOG(console, error,
             "Client Layer loop ended by exception: {} - Processing: {}, Terminating after {} attempts.", error.what(),
             type, failures_);
    std::abort();
  }
  ZELL_LOG(console, error, "Client Layer loop exception: {} - Processing: {}, Attempt count: {}", error.what(), type,
           failures_);
}

// ---- Control requests ----

std::vector<DeviceSummary> ClientLayer::get_devices() {
  // Filled with copies under the lock, so the caller can use the result while devices come and go.
  std::vector<DeviceSummary> summaries;
  const MutexLock lock(mutex_);
  for (const auto& [id, device] : registry_.devices())
    summaries.push_back({.id = id,
                         .type = device.info.hardware_name,
                         .clients = registry_.count_subscribers(id),
                         .streaming = device.streaming,
                         .serial_number = device.info.serial_number,
                         .device_firmware = device.info.firmware_version});
  return summaries;
}

std::optional<DeviceDetails> ClientLayer::get_device_info(uint32_t device_id) {
  const MutexLock lock(mutex_);
  const auto* device = registry_.find_device(device_id);
  if (!device) return std::nullopt;
  const DeviceInfo& info = device->info;
  return DeviceDetails{.device_hardware = info.hardware_name,
                       .device_serial = info.serial_number,
                       .device_firmware = info.firmware_version,
                       .device_id = info.device_id,
                       .has_device_transform = info.has_device_transform,
                       .has_custom_device_transform = info.has_custom_device_transform,
                       .device_transform_configurable = info.device_transform_configurable,
                       .device_transform = info.transforms.device,
                       .usb_speed = info.usb_speed};
}

// Takes the lock only for the lookup and returns a copy, so that callers can then wait for the
// disk without it. They must not hold `mutex_` themselves.
std::optional<std::string> ClientLayer::serial_number(uint32_t device_id) {
  const MutexLock lock(mutex_);
  const auto* device = registry_.find_device(device_id);
  return device ? std::optional(device->info.serial_number) : std::nullopt;
}

// Reaches the devices registered at this moment and saves nothing. It locks `mutex_` itself, so
// callers must not hold it.
template <typename Fill>
void ClientLayer::configure_all(Fill fill) {
  const MutexLock lock(mutex_);
  for (const auto& [id, device] : registry_.devices()) registry_.configure(id, fill);
}

bool ClientLayer::get_allow_images() {
  return config_.allow_images();
}

void ClientLayer::set_allow_images(bool allowed) {
  // An unchanged value costs neither a disk write nor commands to the devices.
  if (allowed == config_.allow_images()) return;
  config_.set_allow_images(allowed);
  config_.wait_until_saved();
  const MutexLock lock(mutex_);
  // Switching off goes to every device, switching on only to those whose images somebody
  // subscribed to. With two devices and one image subscriber, `false` sends two commands and
  // `true` sends one.
  for (const auto& [id, device] : registry_.devices())
    if (!allowed || registry_.has_image_subscribers(id))
      registry_.configure(id, [allowed](ConfigureTracking& command) { command.images_on = allowed; });
}

// Answers from the device's registered info, not from the settings file.
std::optional<CameraOrientation> ClientLayer::get_camera_orientation(uint32_t device_id) {
  const MutexLock lock(mutex_);
  const auto* device = registry_.find_device(device_id);
  return device ? std::optional(device->info.camera_orientation) : std::nullopt;
}

bool ClientLayer::set_camera_orientation(uint32_t device_id, CameraOrientation orientation) {
  const auto serial = serial_number(device_id);
  // `Automatic` is refused before anything is stored, as is a device that is not registered.
  if (!serial || orientation == CameraOrientation::Automatic) return false;
  config_.set_camera_orientation(*serial, orientation);
  config_.wait_until_saved();
  const MutexLock lock(mutex_);
  registry_.configure(device_id, [&](ConfigureTracking& command) { command.camera_orientation = orientation; });
  return true;
}

bool ClientLayer::get_paused() {
  return config_.paused();
}

void ClientLayer::set_paused(bool paused) {
  config_.set_paused(paused);
  config_.wait_until_saved();
  const MutexLock lock(mutex_);
  registry_.apply_paused(paused);
}

void ClientLayer::set_model_evaluation_paused(bool paused) {
  configure_all([paused](ConfigureTracking& command) { command.model_evaluation_paused = paused; });
}

// An unknown device yields a default mask, so the result alone doesn't tell whether the device
// exists.
MaskConfig ClientLayer::get_image_mask(uint32_t device_id) {
  const auto serial = serial_number(device_id);
  return serial ? config_.image_mask(*serial) : MaskConfig();
}

void ClientLayer::set_image_mask(uint32_t device_id, const MaskConfig& mask) {
  const auto serial = serial_number(device_id);
  if (!serial) return;
  config_.set_image_mask(*serial, mask);
  config_.wait_until_saved();
  const MutexLock lock(mutex_);
  registry_.configure(device_id, [&](ConfigureTracking& command) { command.image_mask = mask; });
}

bool ClientLayer::get_autoexposure_enabled(TrackingMode mode) {
  return config_.autoexposure_enabled(mode);
}

void ClientLayer::set_autoexposure_enabled(TrackingMode mode, bool enabled) {
  config_.set_autoexposure_enabled(mode, enabled);
  config_.wait_until_saved();
  const MutexLock lock(mutex_);
  // The setting is kept per tracking mode, so devices now in another mode get no command.
  for (const auto& [id, device] : registry_.devices())
    if (device.info.tracking_mode == mode)
      registry_.configure(id, [enabled](ConfigureTracking& command) { command.auto_exposure_enabled = enabled; });
}

// The devices read the setting from the file.
void ClientLayer::set_frame_subtraction(bool enabled) {
  config_.set_frame_subtraction(enabled);
  // The command must not overtake the file, or a device could read the old value.
  config_.wait_until_saved();
  configure_all([enabled](ConfigureTracking& command) { command.frame_subtraction = enabled; });
}

std::optional<bool> ClientLayer::get_frame_subtraction() {
  return config_.frame_subtraction();
}

void ClientLayer::set_isp_enabled(bool enabled) {
  if (enabled == config_.isp_enabled()) return;
  config_.set_isp_enabled(enabled);
  config_.wait_until_saved();
  configure_all([enabled](ConfigureTracking& command) { command.isp_enabled = enabled; });
}

bool ClientLayer::get_isp_enabled() {
  return config_.isp_enabled();
}

// Only stored: no command goes to the devices from here.
void ClientLayer::set_hand_scale_factor(float factor) {
  config_.set_hand_scale_factor(factor);
  config_.wait_until_saved();
}

float ClientLayer::get_hand_scale_factor() {
  return config_.hand_scale_factor();
}

}  // namespace zell
