// What a session knows about the cameras of its devices.
#pragma once

#include "client/ZellDevice.h"
#include "wire/protocol/Message.pb.h"

namespace zell {

class ZellSession;

class DeviceCalibrations {
 public:
  explicit DeviceCalibrations(ZellSession& session);
  ~DeviceCalibrations();

  // On the polling thread: the calibration of the device that the session's event concerns.
  void HandleCalibration(const Message::Calibration& calibration);
};

}  // namespace zell
