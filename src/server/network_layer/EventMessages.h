// The messages in which applications get what the devices deliver.
#pragma once

#include <array>

#include "server/client_layer/ClientEvents.h"
#include "wire/image_message/ImageMessage.h"
#include "wire/protocol/Enumerations.h"

zell::Message::Message BuildFrameEvent(const zell::TrackingEvent& event);
zell::Message::Message BuildCalibrationEvent(const zell::CalibEvent& event);
zell::Message::Message BuildIMUReadingEvent(const zell::IMUEvent& event);
zell::Message::Message BuildHeadPoseEvent(const zell::HeadPoseEvent& event);
zell::Message::Message BuildFiducialUpdateEvent(const kr::fiducial::Data& marker);

namespace zell {

// Clients that know no calibration messages get neither calibrations nor the cameras' places here.
Message::Message BuildDeviceListEvent(const std::vector<DeviceInfo>& devices, bool with_calibrations);

// A successful answer, still without its contents.
Message::Message BuildResponse(Message::ResponseType type);

// The bytes of a message, ready for any number of clients.
vek::net::SharedData Serialize(const Message::Message& message);

// Camera 0 and 1 of the stacked image. They share its pixels.
std::array<CameraImage, 2> MakeCameraImages(const ImageEvent& event);

}  // namespace zell
