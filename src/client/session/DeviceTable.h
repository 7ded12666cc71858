// The devices of one session, and which of them the application wants.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "client/session/ZellDevice.h"
#include "foundation/threads/Mutex.h"
#include "wire/protocol/Message.pb.h"

namespace zell {

class ZellSession;

// Messages change it on the polling thread; every other function may be called from any thread.
class DeviceTable {
 public:
  explicit DeviceTable(ZellSession& session) : session_(session) {}

  // Takes over a device list, which comes in two parts, and queues an event for each difference. Throws
  // eZellResult_ProtocolError at the first device that makes no sense.
  void Parse(const Message::DeviceList& first, const Message::DeviceList& second) ZELL_EXCLUDES(mutex_);
  // Without a device the message says itself which one it means.
  void HandleTemperatures(const Message::DeviceTemperature& temperatures, std::optional<uint32_t> device_id)
      ZELL_EXCLUDES(temperature_mutex_);
  // Takes the frame rates from a frame of the device.
  void HandleFrame(const Message::Frame& frame, uint32_t device_id) ZELL_EXCLUDES(mutex_);

  uint32_t GetId(std::string_view serial) const ZELL_EXCLUDES(mutex_);  // 0 when unknown
  DeviceReference GetDevice(uint32_t id) const ZELL_EXCLUDES(mutex_);   // throws eZellResult_UnknownDevice
  DeviceReference FindDevice(uint32_t id) const
      ZELL_EXCLUDES(mutex_);                            // the primary device when there is none of that id; else empty
  uint32_t GetPrimaryId() const ZELL_EXCLUDES(mutex_);  // 0 when there is none
  uint32_t GetIdOrPrimary(const ZellDevice* device) const { return device ? device->id : GetPrimaryId(); }

  // As ZellGetDeviceList; the connection is what the references name.
  eZellResult GetDeviceList(ZellDeviceRef* devices, uint32_t* count) const ZELL_EXCLUDES(mutex_);
  float GetDeviceFrameRate(const ZellDevice* device) const ZELL_EXCLUDES(mutex_);  // 0 for an unknown device
  std::vector<Matrix4f> GetDeviceExtrinsics(const ZellDevice* device) const ZELL_EXCLUDES(mutex_);  // may be empty
  // False when there are none. The array lives until new readings arrive.
  bool GetDeviceTemperatures(const ZellDevice* device, const float** temperatures, int32_t* count) const
      ZELL_EXCLUDES(temperature_mutex_);

  void SetPrimaryDevice(const std::string& serial) ZELL_EXCLUDES(mutex_);  // throws eZellResult_UnknownDevice
  // Adds or removes a serial, after removing all others if asked to, and returns the whole set. An empty serial changes
  // nothing; an unknown one is never added.
  std::vector<std::string> ChangeSubscriptions(const std::string& serial, bool subscribe, bool clear_first)
      ZELL_EXCLUDES(mutex_);

 private:
  struct Entry {
    DeviceReference device;
    uint32_t generation = 0;  // of the last list that named the device
    bool lost = false;        // the latest list didn't; a queued call removes the device unless it has come back
  };

  using Report = void (DeviceTable::*)(ZellDevice& device, const ZellDeviceRef& name);

  void ParseDevice(const Message::Device& message) ZELL_EXCLUDES(mutex_);
  void LoseUnseenDevices() ZELL_EXCLUDES(mutex_);
  void ChoosePrimaryDevice() ZELL_EXCLUDES(mutex_);
  const Entry* FindSerial(std::string_view serial) const ZELL_REQUIRES(mutex_);  // null when unknown

  // Runs in a later poll, unless the application has let go of the connection.
  void Queue(const DeviceReference& device, Report report);
  void ReportDevice(ZellDevice& device, const ZellDeviceRef& name);
  void ReportStatus(ZellDevice& device, const ZellDeviceRef& name);
  void ReportTransform(ZellDevice& device, const ZellDeviceRef& name);
  void ReportLoss(ZellDevice& device, const ZellDeviceRef& name);
  void RemoveLost(ZellDevice& device, const ZellDeviceRef& name) ZELL_EXCLUDES(mutex_);

  ZellSession& session_;
  uint32_t generation_ = 0;  // polling thread only
  uint32_t last_id_ = 0;     // likewise

  mutable Mutex mutex_;
  std::map<uint32_t, Entry> devices_ ZELL_GUARDED_BY(mutex_);  // by id
  uint32_t primary_id_ ZELL_GUARDED_BY(mutex_) = 0;
  bool primary_set_ ZELL_GUARDED_BY(mutex_) = false;  // by the application
  std::set<std::string> subscriptions_ ZELL_GUARDED_BY(mutex_);

  mutable Mutex temperature_mutex_;
  std::map<uint32_t, std::vector<float>> temperatures_ ZELL_GUARDED_BY(temperature_mutex_);  // by device id
};

}  // namespace zell
