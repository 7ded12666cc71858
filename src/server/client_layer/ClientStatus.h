// What the server remembers of one client application.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "calibration/Calibration.h"
#include "data/TrackingMode.h"
#include "server/client_layer/ClientEvents.h"

namespace zell {

// The policy flags that mean something to the server. A client that sets neither tracking mode gets the desktop's.
constexpr uint32_t kImagesFlag = 2;
constexpr uint32_t kHmdFlag = 4;
constexpr uint32_t kPauseResumeFlag = 8;  // says that the client may pause tracking; nobody can set it
constexpr uint32_t kScreentopFlag = 256;
constexpr uint32_t kTrackingModeFlags = kHmdFlag | kScreentopFlag;

// What a client said of itself, and what it wants of each device. A client that knows only one device has one set of
// wishes, whichever device a call names; so has any client for calls without a device. What a client wants of a device
// outlasts its subscription.
class ClientStatus {
 public:
  using DeviceId = std::optional<uint32_t>;

  explicit ClientStatus(const ClientConnected& client);

  bool multi_device_aware() const { return multi_device_aware_; }
  bool fiducial_tracking() const { return fiducial_tracking_; }
  CoordinateOrigin origin() const { return origin_; }
  void set_origin(CoordinateOrigin origin) { origin_ = origin; }
  const std::string& headset_name() const { return headset_name_; }
  void set_headset_name(std::string name) { headset_name_ = std::move(name); }

  // Makes the device known, so that the client can want something of it. It starts with the images that the client
  // asked for in general.
  void set_device(uint32_t device, const std::string& serial_number);

  // An unknown device has no flags, no images and no hints, and changes to it are lost.
  uint32_t policy_flags(DeviceId device) const;
  bool images_enabled(DeviceId device) const;
  std::string serial_number(DeviceId device) const;
  void set_images_enabled(bool enabled, DeviceId device);  // without a device: for all of them
  std::vector<std::string> hints(uint32_t device) const;
  void set_hints(uint32_t device, std::vector<std::string> hints);

  // The mode that a change of flags asks for; none when it doesn't touch the mode.
  std::optional<TrackingMode> tracking_mode_for_flags(DeviceId device, uint32_t set, uint32_t clear) const;
  void update_tracking_mode_flags(DeviceId device, uint32_t set, uint32_t clear);
  void set_tracking_mode(DeviceId device, TrackingMode mode);
  // Keeps the mode for the next subscription of a client that knows only one device.
  void remember_tracking_mode(DeviceId device, uint32_t set, uint32_t clear);
  std::optional<TrackingMode> take_pending_tracking_mode() { return std::exchange(pending_tracking_mode_, {}); }

  // The flags in force, with those of the server, as the answer to the client.
  std::shared_ptr<ClientPolicyFlags> make_policy_flags_event(uint32_t client, uint32_t base_flags,
                                                             DeviceId device) const;

 private:
  struct DeviceStatus {
    std::string serial_number;
    bool images_enabled = false;
    uint32_t tracking_mode_flags = 0;
    std::vector<std::string> hints;
  };

  const DeviceStatus* find(DeviceId device) const;
  DeviceStatus* find(DeviceId device) { return const_cast<DeviceStatus*>(std::as_const(*this).find(device)); }

  bool multi_device_aware_;
  bool fiducial_tracking_;
  CoordinateOrigin origin_;
  std::string headset_name_;
  std::optional<TrackingMode> pending_tracking_mode_;
  DeviceStatus default_status_;
  std::unordered_map<uint32_t, DeviceStatus> devices_;  // of a multi-device aware client
};

}  // namespace zell
