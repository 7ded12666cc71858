/*
 * Asks the server for its version and its devices, and turns the answers into a C record that an
 * application can keep. GetZellServerStatus sends both requests and checks the answers before it
 * builds a holder, which owns the texts that the record points to. The registry then keeps the
 * holder under the record's address until the record is removed. Its mutex covers only the map and
 * is not held while the server is asked.
 */
#include "client/exports/ServerStatus.h"

#include "foundation/log/Logger.h"
#include "wire/control/SynchronousDiagnosticConnection.h"

namespace zell {

ServerStatusHolder::ServerStatusHolder(std::string version, std::vector<Device> devices)
    : version_(std::move(version)), devices_(std::move(devices)) {
  // The entries point into the strings of devices_, so the loop must go by reference: pointers
  // into a copy would dangle after each round.
  for (const auto& [serial, type] : devices_) entries_.push_back({serial.c_str(), type.c_str()});
  // Comes last, since entries_ may move its memory while it grows.
  record_ = {version_.c_str(), static_cast<uint32_t>(entries_.size()), entries_.data()};
}

ZellServerStatus* ServerStatusRegistry::Add(std::unique_ptr<ServerStatusHolder> holder) {
  ZellServerStatus* record = holder->record();
  const MutexLock lock(mutex_);
  holders_[record] = std::move(holder);
  return record;
}

bool ServerStatusRegistry::Remove(const ZellServerStatus* record) {
  const MutexLock lock(mutex_);
  // The record serves only as a key and isn't read, so a null pointer or one already removed
  // simply gives false.
  return holders_.erase(record) > 0;
}

eZellResult GetZellServerStatus(ServerStatusRegistry& registry, std::chrono::milliseconds timeout,
                                ZellServerStatus** status) {
  kr::SynchronousDiagnosticConnection server;
  const std::optional<DiagnosticMessage> info = server.SendRequest(DiagnosticMessage("GetServerInfo"), timeout);
  if (!info) return eZellResult_Timeout;
  // Kept until the end because `version` points into it.
  const JsonValue server_info = info->GetPayload();
  const JsonValue* version = server_info.Find("server_version");
  if (!version) {
    ZELL_LOG(console, error, "Missing server info fields, got: {}", server_info.ToString());
    return eZellResult_InternalError;
  }

  const std::optional<DiagnosticMessage> list = server.SendRequest(DiagnosticMessage("GetDevices"), timeout);
  if (!list) return eZellResult_Timeout;
  const JsonValue device_list = list->GetPayload();
  if (!device_list.IsArray()) {
    ZELL_LOG(console, error, "Unexpected payload format, got: {}", device_list.ToString());
    return eZellResult_InternalError;
  }
  std::vector<ServerStatusHolder::Device> devices;
  for (const JsonValue& device : device_list.GetArray()) {
    const JsonValue* serial = device.Find("serial_number");
    const JsonValue* type = device.Find("type");
    // One incomplete device fails the whole call. *status is written only after the loop, so it is
    // untouched then.
    if (!serial || !type) {
      ZELL_LOG(console, error, "Missing device fields, got: {}", device.ToString());
      return eZellResult_InternalError;
    }
    devices.emplace_back(serial->AsString(), type->AsString());
  }
  *status = registry.Add(std::make_unique<ServerStatusHolder>(version->AsString(), std::move(devices)));
  return eZellResult_Success;
}

}  // namespace zell
