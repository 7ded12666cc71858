// What the devices report, as seen from the origin that a client chose.
#pragma once

#include <cstdint>
#include <vector>

#include "calibration/Calibration.h"
#include "server/core_layer/DeviceInfo.h"
#include "server/core_layer/PayloadEvents.h"

namespace zell {

// Copies with the poses in the given space. Hands also grow by the scale.
TrackingEvent TransformTrackingEvent(CoordinateOrigin origin, const TrackingEvent& event, float scale);
FiducialEvent TransformFiducialEvent(CoordinateOrigin origin, const FiducialEvent& event);

// The devices with the two members that depend on the client.
std::vector<DeviceInfo> MakeClientDeviceList(CoordinateOrigin origin, std::vector<DeviceInfo> devices);

}  // namespace zell
