// Which devices the server knows.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "zellctl/Request.h"

using DeviceSerialMap = std::map<int32_t, std::string>;  // device id to serial number

// One JSON value for each device. This and the next throw when the server does not answer.
zell::JsonValue::Array QueryDeviceList(SynchronousDiagnosticConnection& server);

// Devices without an id are left out.
DeviceSerialMap QueryDeviceSerials(SynchronousDiagnosticConnection& server);

// A heading and one line for each device.
std::string FormatAvailableDevices(const DeviceSerialMap& devices);
