// The devices of one session, and which of them the application wants.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "client/ZellDevice.h"
#include "wire/protocol/Message.pb.h"

namespace zell {

class ZellSession;

// Device lists change it on the polling thread; every other function may be called from any thread.
class DeviceTable {
 public:
  explicit DeviceTable(ZellSession& session);
  ~DeviceTable();

  // Takes over a device list, which comes in two parts, and queues an event for each difference.
  void Parse(const Message::DeviceList& first, const Message::DeviceList& second);
  // Without a device the message says itself which one it means.
  void HandleTemperatures(const Message::DeviceTemperature& temperatures, std::optional<uint32_t> device_id);

  uint32_t GetId(std::string_view serial) const;     // 0 when unknown
  DeviceReference GetDevice(uint32_t id) const;      // throws eZellResult_UnknownDevice
  DeviceReference FindDevice(uint32_t id) const;     // the primary device when there is none of that id; else empty
  uint32_t GetPrimaryId() const;                     // 0 when there is none
  uint32_t GetIdOrPrimary(const ZellDevice* device) const { return device ? device->id : GetPrimaryId(); }

  // As ZellGetDeviceList; the connection is what the references name.
  eZellResult GetDeviceList(ZellDeviceRef* devices, uint32_t* count) const;
  float GetDeviceFrameRate(const ZellDevice* device) const;  // 0 for an unknown device
  // False when there are none. The array lives until new readings arrive.
  bool GetDeviceTemperatures(const ZellDevice* device, const float** temperatures, int32_t* count) const;

  void SetPrimaryDevice(const std::string& serial);  // throws eZellResult_UnknownDevice
  // Adds or removes a serial, after removing all others if asked to, and returns the whole set. An empty serial changes
  // nothing; an unknown one is never added.
  std::vector<std::string> ChangeSubscriptions(const std::string& serial, bool subscribe, bool clear_first);
};

}  // namespace zell
