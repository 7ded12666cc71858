// What the server observes, as the records that programs work with and as the messages that carry it to applications.
#pragma once

#include <cstdint>
#include <memory>

#include "calibration/Calibration.h"
#include "data/ZellRecords.h"
#include "wire/protocol/Enumerations.h"

// Not all of a hand travels: bones 1 to 3 come back with the width of bone 0, and the palm's orientation is made anew
// from its normal and direction. The tracked time travels as seconds in a float, so long times come back changed.
void TrackingEvent_ToPB(zell::Message::Frame& message, const ZellTrackingEvent& event, float device_frame_rate);
// `event.hands` points to room for all hands of the message, and the caller sets `hand_count` to their number. With
// `has_statistics` on, `event.statistics` points to room as well; otherwise it becomes null.
void TrackingEvent_FromPB(const zell::Message::Frame& message, ZellTrackingEvent& event, bool has_statistics);

void IMUEvent_FromPB(const zell::Message::IMUReading& message, ZellIMUEvent& event);
void HeadPoseEvent_FromPB(const zell::Message::HeadPose& message, ZellHeadPoseEvent& event);  // leaves `time` alone
void FiducialEvent_FromPB(const zell::Message::FiducialUpdate& message, ZellFiducialPoseEvent& event);

void Calibration_ToPB(zell::Message::Calibration& message, const zell::Calibration& calibration);
// Empty for a kind that is not known, and with a warning for contents that the model refuses. The size is that of one
// camera's image.
std::shared_ptr<const zell::Calibration> CalibEvent_FromPB(uint32_t width, uint32_t height,
                                                           const zell::Message::Calibration& message);
