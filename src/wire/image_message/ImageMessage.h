// The images of a stereo camera as they travel to applications. Pixels are never copied into a message: it is a list of
// parts, each of which becomes a frame of its own.
#pragma once

#include <array>
#include <optional>
#include <string_view>
#include <vector>

#include "calibration/Calibration.h"
#include "calibration/UndistortionTable.h"
#include "wire/image_message/ImageMessage_generated.h"
#include "wire/net/DataView.h"

namespace zell {

// Types of the envelope and of the event in the last part.
constexpr uint16_t image_message_kind = 102;
constexpr uint16_t image_event_type = 419;

constexpr size_t undistortion_table_bytes = sizeof(UndistortionTables::value_type);

struct CameraImage {
  uint32_t width = 0, height = 0;
  uint64_t timestamp = 0;             // microseconds of the server's clock
  vek::net::SharedData pixels;        // one byte each, row by row
  vek::net::SharedData undistortion;  // undistortion_table_bytes
};

// In the order of sending: the PartTable, the pixels of camera 0 and 1, their undistortion tables, and the buffer that
// describes them all.
using ImageMessageParts = std::vector<vek::net::SharedData>;

// The calibration is for applications that don't get it otherwise.
ImageMessageParts BuildImageMessage(const std::array<CameraImage, 2>& cameras, std::string_view device_serial,
                                    uint64_t frame_id, const std::optional<CalibrationBinary>& calibration);

// The description in a received last part; null when it is none. It lies in the part's own bytes.
const FlatBuffers::Message* VerifyImageMessage(const vek::net::DataView& last_part);

}  // namespace zell
